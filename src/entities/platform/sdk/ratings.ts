/** The user's own ratings. */
import type { Api } from "../node/index.ts";
import { askAll, isTold, type Witnesses } from "../node/witnesses.ts";
import { nodeMethods } from "./nodeMethods.ts";

interface OwnRating {
  posttxid?: string;
  commentid?: string;
  value: number;
}
const idOf = ({ posttxid, commentid }: OwnRating) => posttxid ?? commentid!;

/** A second proxy has this time to deny a rating. */
const PATIENCE_MS = 2000;

/**
 * By the id of the post or comment; what the user has not rated is missing. A rating is final, so one proxy alone can't make it up.
 */
export async function ownRatings(
  api: Witnesses & { get: Pick<Api["get"], "proxies"> },
  address: string | null,
  postIds: string[],
  commentIds: string[] = [],
): Promise<Record<string, { value: number }>> {
  if (!address) return {};
  const parameters = [address, postIds, commentIds];
  const told: OwnRating[] = await api.rpc(nodeMethods.ownRatings, parameters);
  const isAlone = !told.length || api.get.proxies().length < 2;
  const answers = isAlone ? [] : await askAll<OwnRating[]>(api, nodeMethods.ownRatings, parameters, PATIENCE_MS);
  const tells = (answer: OwnRating[], id: string) => Array.isArray(answer) && answer.some((one) => idOf(one) === id);
  const isTrue = (rating: OwnRating) => isTold(answers, (answer) => tells(answer, idOf(rating)));
  return Object.fromEntries(told.filter(isTrue).map((rating) => [idOf(rating), { value: rating.value }]));
}
