/** The comments on a post: those on the chain, and the reader's own on their way there. */
import { onAccountChange } from "../accountChange";
import { loadPlatform } from "../appInitializer";
import { signedInAddress } from "../instance";
import { legacy, type Action, type Api } from "../legacy";
import { asRecord, readNumber, readText, type NodeRecord } from "../nodeFields";
import { commentOf, queuedActions } from "./queuedActions";
import { submit } from "./submit";
import type { PostComment } from "./types";

const PRIORITY = 2;
/** The writer is still there to hear that it has to be tried again. */
const REFUSE_IF_COINS_WAIT = { rejectIfError: ["actions_noinputs_wait"] };

/** The queue notices some time after the nodes that a comment has arrived. */
const arrived = new Set<string>();
onAccountChange(() => arrived.clear());

/** Most comments are a JSON text that holds the message; older ones are the message itself. */
function readMessage({ msg, message }: NodeRecord): string {
  if (typeof msg !== "string") return typeof message === "string" ? message : "";
  if (msg.trim().startsWith("{")) {
    try {
      const inner = asRecord(JSON.parse(msg)).message;
      if (typeof inner === "string") return inner;
    } catch {
      // a message that begins with a brace
    }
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

async function askForComments(api: Api, parameters: unknown[]): Promise<NodeRecord[]> {
  const answer: unknown = await api.rpc("getcomments", parameters);
  const { data, result } = asRecord(answer);
  const list = [answer, data, result].find(Array.isArray) ?? [];
  return list.map(asRecord).filter(({ deleted }) => !deleted);
}

/** The call for one post gives the first level only; the answers to a comment are asked for with it. */
async function askLevelByLevel(api: Api, txid: string, reader: string): Promise<NodeRecord[]> {
  const comments = await askForComments(api, [txid, "", reader]);
  const answered = comments.filter(({ children }) => Number(children) > 0);
  const answers = answered.map(({ id }) => askForComments(api, [txid, id, reader]));
  return [...comments, ...(await Promise.all(answers)).flat()];
}

/** Throws when no node could tell. */
export async function loadPostComments(txid: string): Promise<PostComment[]> {
  const api = await (await loadPlatform()).readyApi();
  const reader = signedInAddress() ?? "";
  const atOnce = await askForComments(api, ["", "", reader, [txid]]);
  const records = atOnce.length ? atOnce : await askLevelByLevel(api, txid, reader);
  const comments = records.map((record) => readComment(record, txid));
  for (const { id, address } of comments) if (address === signedInAddress()) arrived.add(id);
  return comments;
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

/** True when the comment is on its way; else `onPostAction` tells why not. */
export const submitComment = (txid: string, message: string, parentId?: string): Promise<boolean> =>
  submit({ kind: "comment", txid, message }, async (platform, address) => {
    await platform.syncNodeTime();
    const comment = new legacy.Comment!(txid);
    comment.message.set(message);
    if (parentId) comment.parentid = parentId;
    return (actions) => actions.addActionAndSendIfCan(comment, PRIORITY, address, REFUSE_IF_COINS_WAIT);
  });
