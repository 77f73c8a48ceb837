/** The comments on a post: those on the chain, and the user's own that are still in the action queue. */
import { withTimeout } from "#shared/lib/async/timeout";
import { onAccountChange } from "#entities/platform/accountChange";
import { loadPlatform } from "#entities/platform/appInitializer";
import { signedInAddress } from "#entities/platform/legacyApp";
import { legacy, type Action, type Api } from "#entities/platform/legacy";
import { askAll } from "#entities/platform/node/quorum";
import { asRecord, readNumber, readText, type NodeRecord } from "#entities/platform/nodeFields";
import { commentOf, queuedActions } from "./queuedActions";
import { submit } from "./submit";
import type { Post, PostComment } from "./types";

const PRIORITY = 2;
/** The user has to wait meanwhile. */
const SYNC_TIME_TIMEOUT_MS = 15_000;
/** Enough, since two proxies agree on nearly all comments. */
const MAX_SIGNATURE_CHECKS = 50;
/** An error while the user is still there is better than a comment that is sent hours later. */
const REJECT_IF_COINS_WAIT = { rejectIfError: ["actions_noinputs_wait"] };

/** Own comments that the nodes have returned. The queue completes their actions only later. */
const published = new Set<string>();
onAccountChange(() => published.clear());

const isText = (value: unknown): value is string => typeof value === "string";
const bodyOf = ({ msg, message }: NodeRecord): string => [msg, message].find(isText) ?? "";

/** The body of most comments is JSON with the message in it. That of older ones is the message itself. */
function readMessage(record: NodeRecord): string {
  const msg = bodyOf(record);
  if (!isText(record.msg)) return msg;
  try {
    const inner = asRecord(JSON.parse(msg)).message;
    if (isText(inner)) return inner;
  } catch {
    // an older one
  }
  return readText(msg);
}

function readComment(record: NodeRecord, postId: string): PostComment {
  return {
    id: String(record.id ?? record.txid ?? ""),
    postid: String(record.postid ?? postId),
    parentid: String(record.parentid ?? ""),
    answerid: String(record.answerid ?? ""),
    address: String(record.address ?? ""),
    message: readMessage(record),
    time: readNumber(record.time),
    scoreUp: readNumber(record.scoreUp),
    scoreDown: readNumber(record.scoreDown),
    ...(record.myScore != null && { myScore: Number(record.myScore) }),
  };
}

function readRecords(answer: unknown): NodeRecord[] {
  const { data, result } = asRecord(answer);
  const list = [answer, data, result].find(Array.isArray) ?? [];
  return list.map(asRecord).filter(({ deleted }) => !deleted);
}

const fetchComments = async (api: Api, parameters: unknown[]): Promise<NodeRecord[]> =>
  readRecords(await api.rpc("getcomments", parameters));

/** This form of the call returns one level at a time, so the replies to each comment are loaded separately. */
async function fetchByLevel(api: Api, txid: string, reader: string): Promise<NodeRecord[]> {
  const comments = await fetchComments(api, [txid, "", reader]);
  const answered = comments.filter(({ children }) => Number(children) > 0);
  const answers = answered.map(({ id }) => fetchComments(api, [txid, id, reader]));
  return [...comments, ...(await Promise.all(answers)).flat()];
}

/** The author has signed these texts, joined without separators. An edit has a transaction of its own. */
const signedParts = (txid: string, record: NodeRecord): string[] =>
  [txid, bodyOf(record), record.parentid, record.answerid].map((part) => String(part ?? ""));

/** Without separators, a forger could move the end of the message into one of the ids, where it is not shown. */
const isIdOrNone = (text: string) => /^([\da-f]{64})?$/.test(text);

/**
 * The comments that two proxies return, that the only responding proxy returns, or that their authors have signed.
 * Undefined when these are the shown ones.
 */
async function verifyComments(
  api: Api,
  txid: string,
  parameters: unknown[],
  shown: NodeRecord[],
): Promise<NodeRecord[] | undefined> {
  if (api.get.proxies().length < 2) return undefined;
  const answers = await askAll(api, "getcomments", parameters, signedInAddress());
  const fingerprint = (record: NodeRecord) => JSON.stringify([record.id, record.address, signedParts(txid, record)]);
  const byFingerprint = (records: NodeRecord[]) => new Map(records.map((record) => [fingerprint(record), record]));
  const lists = answers.map((answer) => byFingerprint(readRecords(answer)));
  const all = new Map([byFingerprint(shown), ...lists].flatMap((list) => [...list]));
  const quorum = Math.min(lists.length, 2);
  const unconfirmed = [...all.keys()].filter((one) => lists.filter((list) => list.has(one)).length < quorum);
  if (!unconfirmed.length) return undefined;
  const { verifiedTransactions } = (await loadPlatform()).actions;
  const isSigned = async ({ id, address, ...record }: NodeRecord) => {
    const parts = signedParts(txid, record);
    if (!parts.slice(2).every(isIdOrNone)) return false;
    return verifiedTransactions.isWrittenBy(String(id), String(address), parts.join("")).catch(() => false);
  };
  const areSigned = await Promise.all(unconfirmed.slice(0, MAX_SIGNATURE_CHECKS).map((one) => isSigned(all.get(one)!)));
  for (const forged of unconfirmed.filter((_one, i) => !areSigned[i])) all.delete(forged);
  const byId = new Map<unknown, NodeRecord>();
  // an edited comment may have two versions
  for (const record of all.values()) if (!byId.has(record.id)) byId.set(record.id, record);
  return [...byId.values()];
}

/** Throws when no node responds. `correct` is called later if some of the comments turn out to be forged. */
export async function loadPostComments(
  txid: string,
  correct?: (comments: PostComment[]) => void,
): Promise<PostComment[]> {
  const api = await (await loadPlatform()).readyApi();
  const reader = signedInAddress() ?? "";
  const parameters = ["", "", reader, [txid]];
  const atOnce = await fetchComments(api, parameters);
  const records = atOnce.length ? atOnce : await fetchByLevel(api, txid, reader);
  const read = (record: NodeRecord) => {
    const comment = readComment(record, txid);
    if (comment.address === signedInAddress()) published.add(comment.id);
    return comment;
  };
  verifyComments(api, txid, atOnce.length ? parameters : [txid, "", reader], records)
    .then((found) => found && correct?.(found.map(read)))
    .catch((error: unknown) => console.warn("[posts] comments not compared:", error));
  return records.map(read);
}

/** Comments that are still in the action queue. Their ids begin with "temp-". */
export function pendingComments(txid: string): PostComment[] {
  const isWaiting = (action: Action) => {
    const comment = commentOf(action);
    return comment.postid === txid && comment.typeop() === "comment" && !published.has(action.transaction ?? "");
  };
  return queuedActions("comment")
    .filter(isWaiting)
    .map((action) => {
      const { postid, parentid, answerid, message } = commentOf(action);
      const texts = { postid, parentid, answerid, address: action.account.address, message: message.v };
      const time = Math.floor(Number(action.added) / 1000);
      return { id: `temp-${action.id}`, ...texts, time, scoreUp: 0, scoreDown: 0 };
    });
}

/**
 * True once the comment is queued. If not, `onPostAction` reports the reason. `seen` is the post as the user saw it
 * while writing.
 */
export const submitComment = (txid: string, message: string, parentId?: string, seen?: Post | null): Promise<boolean> =>
  submit(
    { kind: "comment", txid, message },
    async (platform, address) => {
      await withTimeout(platform.syncNodeTime(), SYNC_TIME_TIMEOUT_MS, "syncNodeTime");
      const comment = new legacy.Comment!(txid);
      comment.message.set(message);
      if (parentId) comment.parentid = parentId;
      return (actions) => actions.addActionAndSendIfCan(comment, PRIORITY, address, REJECT_IF_COINS_WAIT);
    },
    seen,
  );
