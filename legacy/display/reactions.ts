/** Records of what the user thinks of something that is shown. */
import { CommentScore, ComplainShare, ModFlag, UpvoteShare } from "#entities/platform/records/smallRecords";

/** The values go into the record's fields of the same names. */
function filled<R extends object>(record: R, values: { [Name in keyof R]?: unknown }): R {
  for (const [name, value] of Object.entries(values)) (record as any)[name].set(value); // a field for each name
  return record;
}

export const complaint = (share: string, reason: string | number): ComplainShare =>
  filled(new ComplainShare(), { share, reason });

/** For the moderators. */
export const flag = (id: string, author: string, reason: string | number): ModFlag =>
  filled(new ModFlag(), { s2: id, s3: author, i1: reason });

export const rating = (share: string, author: string, value: number): UpvoteShare =>
  filled(new UpvoteShare(), { share, address: author || "", value });

export const commentRating = (comment: string, author: string, value: number): CommentScore =>
  filled(new CommentScore(), { comment, address: author || "", value });
