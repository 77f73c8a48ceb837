/** The user's own ratings. */
import { askAny } from "../node/askAny.ts";
import type { Api } from "../node/index.ts";
import { askAll, isTold, type Witnesses } from "../node/witnesses.ts";

export interface KnownRating {
  value: number;
  /** One of several proxies tells of it, and the others are silent. */
  unconfirmed?: boolean;
}

interface OwnRating {
  posttxid?: string;
  commentid?: string;
  value: number;
}
const readList = (answer: unknown): OwnRating[] => {
  if (!Array.isArray(answer)) throw new Error("[hsdk] no list of ratings");
  return answer;
};
const idOf = ({ posttxid, commentid }: OwnRating) => posttxid ?? commentid!;

/** A second proxy has this time to deny a rating. */
const PATIENCE_MS = 2000;

/**
 * By the id of the post or comment; what the user has not rated is missing. A rating is final, so where there are other proxies, one
 * alone can't keep anybody from it.
 */
export async function ownRatings(
  api: Witnesses & { get: Pick<Api["get"], "proxies"> },
  address: string | null,
  postIds: string[],
  commentIds: string[] = [],
): Promise<Record<string, KnownRating>> {
  if (!address) return {};
  const parameters = [address, postIds, commentIds];
  const told = await askAny(api, "getownscores", parameters, readList);
  const hasOthers = told.length > 0 && api.get.proxies().length > 1;
  const answers = hasOthers ? await askAll<OwnRating[]>(api, "getownscores", parameters, PATIENCE_MS) : [];
  const tells = (answer: OwnRating[], id: string) => Array.isArray(answer) && answer.some((one) => idOf(one) === id);
  const isTrue = (rating: OwnRating) => isTold(answers, (answer) => tells(answer, idOf(rating)));
  const unconfirmed = (hasOthers && answers.length < 2) || undefined;
  return Object.fromEntries(told.filter(isTrue).map((rating) => [idOf(rating), { value: rating.value, unconfirmed }]));
}
