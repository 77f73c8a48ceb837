/**
 * A post shows at once; meanwhile all proxies are asked for those on the screen. The words count that two tell, else
 * those that the author has signed with the post, else those of the only one that answers. No proxy tells which
 * transaction an edit was signed with, so one alone can still undo or hide an edit.
 */
import { onAccountChange } from "#entities/platform/accountChange";
import { loadPlatform } from "#entities/platform/appInitializer";
import { signedInAddress } from "#entities/platform/instance";
import type { Api } from "#entities/platform/legacy";
import { quorumOf, askAll, PROXIES_DISAGREE } from "#entities/platform/node/quorum";
import { batched } from "#entities/platform/lib/batch";
import { cachedPosts, POSTS_BY_ID, readAnswer } from "./postCache";
import type { Post } from "./types";

/** The cards of a screen come one after the other. */
const BATCH_MS = 300;
/** After that its author may have edited it: who comes back to it sees the new words. */
const TRUE_FOR_MS = 60_000;

/** Null where the post is not what a proxy has shown, and nothing tells what it is. */
type Correction = Post | null | undefined;

let compared = new Map<string, Promise<Correction>>();
onAccountChange(() => (compared = new Map()));

/** As the author's client has run them together. */
const wordsOf = ({ url, caption, message, tags, images, repost }: Post): string =>
  [url, caption, message, tags.join(), images.join(), repost].join("");

const print = ({ address, url, caption, message, tags, images, repost }: Post): string =>
  JSON.stringify([address, url, caption, message, tags, images, repost]);

const isLink = (text: string) => /^(\w+:\/\/\S+)?$/.test(text);

/** The signature doesn't tell where a field ends: see `findFullest`. */
async function isSigned(post: Post): Promise<boolean> {
  if (![post.url, ...post.images].every(isLink)) return false;
  const { verifiedTransactions } = (await loadPlatform()).actions;
  return verifiedTransactions.isWrittenBy(post.txid, post.address, wordsOf(post)).catch(() => false);
}

/** Of versions that are all signed, the one that shows most: words can hide in links and tags, and links and tags can't hide in words. */
async function findFullest(versions: Post[]): Promise<Post | undefined> {
  const areSigned = await Promise.all(versions.map(isSigned));
  const sizeOf = ({ caption, message }: Post) => caption.length + message.length;
  return versions.filter((_, i) => areSigned[i]).toSorted((a, b) => sizeOf(b) - sizeOf(a))[0];
}

/** Its words may be others since. */
export async function isSignedByAuthor({ txid, address }: Pick<Post, "txid" | "address">): Promise<boolean> {
  const { verifiedTransactions } = (await loadPlatform()).actions;
  return verifiedTransactions.isSignedBy(txid, address).catch(() => false);
}

/** What to show in place of a post; undefined while that is as good as any. */
async function correct(shown: Post, answers: Awaited<ReturnType<typeof askForAll>>): Promise<Correction> {
  if (!answers.length) return undefined;
  const versions = answers.map((answer) => answer.get(shown.txid) ?? null);
  const told = versions.filter((post) => post !== null);
  const [only] = versions.length < 2 ? versions : [];
  const found = quorumOf(told, print) ?? (await findFullest([shown, ...told])) ?? only;
  if (!found || (found === only && !(await isSignedByAuthor(only)))) return null;
  return print(found) === print(shown) ? undefined : found;
}

/** Where proxies differ, the time is that of the transaction. */
async function withTrueTime(post: Post, answers: Awaited<ReturnType<typeof askForAll>>): Promise<Post> {
  const times = answers.flatMap((answer) => answer.get(post.txid)?.time ?? []);
  if (times.every((time) => time === post.time)) return post;
  const { verifiedTransactions } = (await loadPlatform()).actions;
  const made = await verifiedTransactions.transaction(post.txid).catch(() => undefined);
  return made ? { ...post, time: made.nTime } : post;
}

async function askForAll(api: Api, txids: string[]) {
  const answers = await askAll(api, POSTS_BY_ID, [txids], signedInAddress());
  return answers.map((answer) => readAnswer(answer, txids));
}

const ask = batched(BATCH_MS, async (txids) => {
  const posts = cachedPosts();
  const api = await (await loadPlatform()).readyApi();
  if (api.get.proxies().length < 2) return async () => undefined;
  const answers = await askForAll(api, txids);
  return async (txid: string): Promise<Correction> => {
    if (answers.length < 2) compared.delete(txid); // another may be heard later
    const shown = posts.get(txid);
    const found = shown && (await correct(shown, answers));
    if (found === null) posts.delete(txid);
    if (!shown || found === null) return found;
    const post = await withTrueTime(found ?? shown, answers);
    posts.set(txid, post);
    return post === shown ? undefined : post;
  };
});

async function compare(txid: string): Promise<Correction> {
  setTimeout(() => compared.delete(txid), TRUE_FOR_MS);
  try {
    return await ask(txid);
  } catch (error) {
    console.warn("[posts] words not compared:", error);
    return undefined;
  }
}

/** The post with its author's words where a proxy has shown others, null where nobody can tell them; else undefined. Never rejects. */
export function verifyPost(txid: string): Promise<Correction> {
  const comparing = compared.get(txid) ?? compare(txid);
  compared.set(txid, comparing);
  void comparing.then((found) => found === null && compared.delete(txid)); // whoever tries again wants to know anew
  return comparing;
}

/** What somebody signs about a post is about the words that they have seen. If those have changed, the new ones show. */
export async function requireUnchanged(seen: Post): Promise<void> {
  const posts = cachedPosts();
  const answers = await askForAll(await (await loadPlatform()).readyApi(), [seen.txid]);
  const found = await correct(seen, answers);
  if (found === null) throw PROXIES_DISAGREE;
  if (!found) return;
  posts.set(seen.txid, await withTrueTime(found, answers));
  compared.delete(seen.txid); // the next card would show what was true before
  throw "post_changed";
}
