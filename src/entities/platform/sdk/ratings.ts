/** The user's own ratings. */
import { askAll, askAny, trustedAnswer, type Proxies } from "#entities/platform/node/quorum";

export interface KnownRating {
  value: number;
}

interface OwnRating extends KnownRating {
  posttxid?: string;
  commentid?: string;
}
const readRatings = (answer: unknown): OwnRating[] => {
  if (!Array.isArray(answer)) throw new Error("[hsdk] no list of ratings");
  return answer;
};
const idOf = ({ posttxid, commentid }: OwnRating) => posttxid ?? commentid!;

/** By the id of the post or comment. Without those that the user has not rated. */
export async function ownRatings(
  api: Proxies,
  address: string | null,
  postIds: string[],
  commentIds: string[] = [],
): Promise<Record<string, KnownRating>> {
  if (!address) return {};
  const parameters = [address, postIds, commentIds];
  const first = await askAny(api, "getownscores", parameters, readRatings);
  const isEnough = !first.length || api.get.proxies().length < 2;
  const lists = isEnough ? [first] : await askAll(api, "getownscores", parameters);
  const valueIn = (list: unknown, id: string) =>
    Array.isArray(list) ? (list as OwnRating[]).find((one) => idOf(one) === id)?.value : undefined;
  const ratings = first.map(idOf).map((id) => [id, trustedAnswer(lists.map((list) => valueIn(list, id)))] as const);
  return Object.fromEntries(ratings.flatMap(([id, value]) => (value === undefined ? [] : [[id, { value }]])));
}
