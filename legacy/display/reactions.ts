/** Creates records with which the user rates or reports content. */
import { CommentScore, ComplainShare, ModFlag, UpvoteShare } from "#entities/platform/records/smallRecords";

/** Sets the fields of the record by name. */
function setFields<R extends object>(record: R, values: { [Name in keyof R]?: unknown }): R {
  for (const [name, value] of Object.entries(values)) (record as any)[name].set(value);
  return record;
}

export const complaint = (share: string, reason: string | number): ComplainShare =>
  setFields(new ComplainShare(), { share, reason });

/** Reports content to the moderators. */
export const flag = (id: string, author: string, reason: string | number): ModFlag =>
  setFields(new ModFlag(), { s2: id, s3: author, i1: reason });

export const rating = (share: string, author: string, value: number): UpvoteShare =>
  setFields(new UpvoteShare(), { share, address: author || "", value });

export const commentRating = (comment: string, author: string, value: number): CommentScore =>
  setFields(new CommentScore(), { comment, address: author || "", value });
