/** The comments on a post: those on the chain, and the reader's own on their way there. */
import { withTimeout } from "#shared/lib/async/timeout";
import { onAccountChange } from "#entities/platform/accountChange";
import { loadPlatform } from "#entities/platform/appInitializer";
import { signedInAddress } from "#entities/platform/instance";
import { legacy, type Action, type Api } from "#entities/platform/legacy";
import { askAll } from "#entities/platform/node/quorum";
import { asRecord, readNumber, readText, type NodeRecord } from "#entities/platform/nodeFields";
import { commentOf, queuedActions } from "./queuedActions";
import { submit } from "./submit";
import type { Post, PostComment } from "./types";

const PRIORITY = 2;
/** The writer can't go on meanwhile. */
const TIME_TOLD_WITHIN_MS = 15_000;
/** Nearly all comments are known to two proxies. */
const MAX_PROOFS = 50;
/** The writer is still there to hear that it has to be tried again. */
const REFUSE_IF_COINS_WAIT = { rejectIfError: ["actions_noinputs_wait"] };

/** The queue notices some time after the nodes that a comment has arrived. */
const arrived = new Set<string>();
onAccountChange(() => arrived.clear());

const isText = (value: unknown): value is string => typeof value === "string";
const bodyOf = ({ msg, message }: NodeRecord): string => [msg, message].find(isText) ?? "";

/** Most comments are a JSON text that holds the message; older ones are the message itself. */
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

const askForComments = async (api: Api, parameters: unknown[]): Promise<NodeRecord[]> =>
  readRecords(await api.rpc("getcomments", parameters));

/** The call for one post gives the first level only; the answers to a comment are asked for with it. */
async function askLevelByLevel(api: Api, txid: string, reader: string): Promise<NodeRecord[]> {
  const comments = await askForComments(api, [txid, "", reader]);
  const answered = comments.filter(({ children }) => Number(children) > 0);
  const answers = answered.map(({ id }) => askForComments(api, [txid, id, reader]));
  return [...comments, ...(await Promise.all(answers)).flat()];
}

/** Run together, this is what the author has signed with the comment. An edit has a transaction of its own. */
const signedParts = (txid: string, record: NodeRecord): string[] =>
  [txid, bodyOf(record), record.parentid, record.answerid].map((part) => String(part ?? ""));

/** The end of a sentence could pass for the id of another comment, where nobody reads it. */
const isIdOrNone = (text: string) => /^([\da-f]{64})?$/.test(text);

/**
 * The comments that two proxies tell of, or the only one that answers, or that their authors have signed. Nothing where
 * those are the shown ones.
 */
async function findTrueOnes(
  api: Api,
  txid: string,
  question: unknown[],
  shown: NodeRecord[],
): Promise<NodeRecord[] | undefined> {
  if (api.get.proxies().length < 2) return undefined;
  const answers = await askAll(api, "getcomments", question, signedInAddress());
  const print = (record: NodeRecord) => JSON.stringify([record.id, record.address, signedParts(txid, record)]);
  const byPrint = (records: NodeRecord[]) => new Map(records.map((record) => [print(record), record]));
  const lists = answers.map((answer) => byPrint(readRecords(answer)));
  const all = new Map([byPrint(shown), ...lists].flatMap((list) => [...list]));
  const voices = Math.min(lists.length, 2);
  const doubtful = [...all.keys()].filter((one) => lists.filter((list) => list.has(one)).length < voices);
  if (!doubtful.length) return undefined;
  const { verifiedTransactions } = (await loadPlatform()).actions;
  const isSigned = async ({ id, address, ...record }: NodeRecord) => {
    const parts = signedParts(txid, record);
    if (!parts.slice(2).every(isIdOrNone)) return false;
    return verifiedTransactions.isWrittenBy(String(id), String(address), parts.join("")).catch(() => false);
  };
  const proofs = await Promise.all(doubtful.slice(0, MAX_PROOFS).map((one) => isSigned(all.get(one)!)));
  doubtful.forEach((one, i) => proofs[i] || all.delete(one));
  const ids = new Set<unknown>(); // of an edited comment there may be two versions
  return [...all.values()].filter(({ id }) => !ids.has(id) && ids.add(id));
}

/** Throws when no node could tell. They show at once; `correct` is called if some turn out to be made up. */
export async function loadPostComments(
  txid: string,
  correct?: (comments: PostComment[]) => void,
): Promise<PostComment[]> {
  const api = await (await loadPlatform()).readyApi();
  const reader = signedInAddress() ?? "";
  const forAll = ["", "", reader, [txid]];
  const atOnce = await askForComments(api, forAll);
  const records = atOnce.length ? atOnce : await askLevelByLevel(api, txid, reader);
  const read = (record: NodeRecord) => {
    const comment = readComment(record, txid);
    if (comment.address === signedInAddress()) arrived.add(comment.id);
    return comment;
  };
  findTrueOnes(api, txid, atOnce.length ? forAll : [txid, "", reader], records)
    .then((found) => found && correct?.(found.map(read)))
    .catch((error: unknown) => console.warn("[posts] comments not compared:", error));
  return records.map(read);
}

/** On their way to the chain. Their ids begin with "temp-". */
export function pendingComments(txid: string): PostComment[] {
  const isWaiting = (action: Action) => {
    const comment = commentOf(action);
    return comment.postid === txid && comment.typeop() === "comment" && !arrived.has(action.transaction ?? "");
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

/** True when the comment is on its way; else `onPostAction` tells why not. `seen` is the post as it was while somebody wrote. */
export const submitComment = (txid: string, message: string, parentId?: string, seen?: Post | null): Promise<boolean> =>
  submit(
    { kind: "comment", txid, message },
    async (platform, address) => {
      await withTimeout(platform.syncNodeTime(), TIME_TOLD_WITHIN_MS, "syncNodeTime");
      const comment = new legacy.Comment!(txid);
      comment.message.set(message);
      if (parentId) comment.parentid = parentId;
      return (actions) => actions.addActionAndSendIfCan(comment, PRIORITY, address, REFUSE_IF_COINS_WAIT);
    },
    seen,
  );
