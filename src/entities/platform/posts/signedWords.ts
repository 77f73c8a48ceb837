/**
 * One proxy could put any words under an author's name. A post shows at once; meanwhile all proxies are asked for those on the screen.
 * Where they differ, the words count that two tell, or whose hash the author has signed with the post. Where nothing proves any, as may be
 * after an edit, none are shown, unless one of two proxies catches up or is silent: then its author must have signed the post, and the next
 * card asks again. No proxy tells which transaction an edit was signed with, so the worst that one can do is to undo or to hide one.
 */
import { onAccountChange } from "../accountChange";
import { loadPlatform } from "../appInitializer";
import { signedInAddress } from "../instance";
import type { Api } from "../legacy";
import { withoutThoseBehind } from "../node/behind";
import { agreedBy, askEach, PROXIES_DISAGREE } from "../node/witnesses";
import { batched } from "../lib/batch.ts";
import { cachedPosts, POSTS_BY_ID, readAnswer } from "./postCache";
import type { Post } from "./types";

/** The cards of a screen come one after the other. */
const BATCH_MS = 300;
const SIGNING_PATIENCE_MS = 3000;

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

/** The signature doesn't tell where a field ends: a sentence could lose its "not" to a link or a picture. See `findFullest`. */
async function isSigned(post: Post): Promise<boolean> {
  if (![post.url, ...post.images].every(isLink)) return false;
  const { provenOutputs } = (await loadPlatform()).actions;
  return provenOutputs.isWrittenBy(post.txid, post.address, wordsOf(post)).catch(() => false);
}

/** Of versions that are all signed, the one that shows most: words can hide in links and tags, and links and tags can't hide in words. */
async function findFullest(versions: Post[]): Promise<Post | undefined> {
  const areSigned = await Promise.all(versions.map(isSigned));
  const sizeOf = ({ caption, message }: Post) => caption.length + message.length;
  return versions.filter((_, i) => areSigned[i]).toSorted((a, b) => sizeOf(b) - sizeOf(a))[0];
}

/** Its words may be others since. */
export async function isSignedByAuthor({ txid, address }: Pick<Post, "txid" | "address">): Promise<boolean> {
  const { provenOutputs } = (await loadPlatform()).actions;
  return provenOutputs.isSignedBy(txid, address).catch(() => false);
}

/** Unix seconds; 0 where nobody could tell. */
export async function signedAt(txid: string): Promise<number> {
  const { provenOutputs } = (await loadPlatform()).actions;
  return provenOutputs.transaction(txid).then(
    ({ nTime }) => Number(nTime),
    () => 0,
  );
}

/** What to show in place of a post; undefined while that is as good as any. */
async function correct(api: Api, shown: Post, answers: Awaited<ReturnType<typeof askForAll>>): Promise<Correction> {
  const { txid } = shown;
  const isOther = (post: Post) => print(post) !== print(shown);
  const told = answers.flatMap(({ answer }) => answer.get(txid) ?? []);
  const agreed = agreedBy(told, print);
  if (agreed) return isOther(agreed) ? agreed : undefined;
  if (!answers.length) return undefined;
  if (await isSigned(shown)) {
    const fullest = (await findFullest([shown, ...told]))!;
    return isOther(fullest) ? fullest : undefined;
  }
  // one that is behind doesn't know the post yet, or has the words from before an edit
  const upToDate = await withoutThoseBehind(api, signedInAddress() ?? "", answers);
  const versions = upToDate.map(({ answer }) => answer.get(txid) ?? null);
  const signed = await findFullest(versions.filter((post) => post !== null));
  if (signed) return signed;
  if (versions.length > 1) return null;
  const [only = shown] = versions; // what is shown may be from one that doesn't repeat it, or calls itself behind
  if (!only || !(await isSignedByAuthor(only))) return null;
  return isOther(only) ? only : undefined;
}

/** Nobody can prove how often a post was rated, so the fewest ratings count that a proxy tells of. */
function withFewestRatings(post: Post, answers: Awaited<ReturnType<typeof askForAll>>): Post {
  const told = [post, ...answers.flatMap(({ answer }) => answer.get(post.txid) ?? [])];
  const [{ scoreSum, scoreCnt }] = told.toSorted((a, b) => a.scoreCnt - b.scoreCnt || a.scoreSum - b.scoreSum);
  return scoreSum === post.scoreSum && scoreCnt === post.scoreCnt ? post : { ...post, scoreSum, scoreCnt };
}

/** One proxy could give an old post today's date. */
async function withTrueTime(post: Post, answers: Awaited<ReturnType<typeof askForAll>>): Promise<Post> {
  const told = answers.flatMap(({ answer }) => answer.get(post.txid)?.time ?? []);
  const time = agreedBy(told) ?? ((await signedAt(post.txid)) || post.time);
  return time === post.time ? post : { ...post, time };
}

async function askForAll(api: Api, txids: string[], patienceMs?: number) {
  const answers = await askEach<unknown>(api, POSTS_BY_ID, [txids], patienceMs);
  return answers.map(({ proxy, answer }) => ({ proxy, answer: readAnswer(answer, txids) }));
}

const ask = batched(BATCH_MS, async (txids) => {
  const posts = cachedPosts();
  const api = await (await loadPlatform()).readyApi();
  if (api.get.proxies().length < 2) return async () => undefined;
  const answers = await askForAll(api, txids);
  return async (txid: string): Promise<Correction> => {
    if (answers.length < 2) compared.delete(txid); // another may be heard later
    const shown = posts.get(txid);
    const found = shown && (await correct(api, shown, answers));
    if (found === null) posts.delete(txid);
    if (!shown || found === null) return found;
    const post = await withTrueTime(withFewestRatings(found ?? shown, answers), answers);
    posts.set(txid, post);
    return post === shown ? undefined : post;
  };
});

async function compare(txid: string): Promise<Correction> {
  try {
    return await ask(txid);
  } catch (error) {
    console.warn("[posts] words not compared:", error);
    return undefined;
  }
}

/** The post with its author's words where a proxy has shown others, null where nobody can tell them; else undefined. Never rejects. */
export function findTruePost(txid: string): Promise<Correction> {
  const comparing = compared.get(txid) ?? compare(txid);
  compared.set(txid, comparing);
  void comparing.then((found) => found === null && compared.delete(txid)); // whoever tries again wants to know anew
  return comparing;
}

/**
 * What somebody signs about a post is about the words that they have seen. Fails where neither the author's signature nor two proxies
 * tell that the post has those.
 */
export async function requireTrueWords(seen: Post): Promise<void> {
  const api = await (await loadPlatform()).readyApi();
  const answers = await askForAll(api, [seen.txid], SIGNING_PATIENCE_MS);
  const told = answers.flatMap(({ answer }) => answer.get(seen.txid) ?? []);
  const isSure = (api.get.proxies().length > 1 ? agreedBy(told, print) : told[0]) || (await isSigned(seen));
  if (!isSure || (await correct(api, seen, answers)) !== undefined) throw PROXIES_DISAGREE;
}
