/**
 * Verifies posts after they are shown, since a single proxy could have forged them. The version counts that two proxies
 * return, else one that the author has signed, else that of the only responding proxy. No proxy names the transaction
 * of an edit, so a single one can still hide or undo an edit.
 */
import { onAccountChange } from "#entities/platform/accountChange";
import { loadPlatform } from "#entities/platform/appInitializer";
import { signedInAddress } from "#entities/platform/legacyApp";
import type { Api } from "#entities/platform/legacy";
import { quorumOf, askAll, PROXIES_DISAGREE } from "#entities/platform/node/quorum";
import { batched } from "#entities/platform/lib/batch";
import { cachedPosts, POSTS_BY_ID, readAnswer } from "./postCache";
import type { Post } from "./types";

/** Collects the posts of one screen. */
const BATCH_MS = 300;
/** After that a post is verified again when it is shown, since it may have been edited. */
const VERIFIED_TTL_MS = 60_000;

/**
 * The verified version if it differs from the shown one. Null when the shown one is forged and no other can be trusted.
 */
type Correction = Post | null | undefined;

let verifications = new Map<string, Promise<Correction>>();
onAccountChange(() => (verifications = new Map()));

/** The text that the author has signed: all fields without separators. */
const signedTextOf = ({ url, caption, message, tags, images, repost }: Post): string =>
  [url, caption, message, tags.join(), images.join(), repost].join("");

const fingerprint = ({ address, url, caption, message, tags, images, repost }: Post): string =>
  JSON.stringify([address, url, caption, message, tags, images, repost]);

const isLink = (text: string) => /^(\w+:\/\/\S+)?$/.test(text);

/** The signature doesn't cover where a field ends: see `findFullest`. */
async function isSigned(post: Post): Promise<boolean> {
  if (![post.url, ...post.images].every(isLink)) return false;
  const { verifiedTransactions } = (await loadPlatform()).actions;
  return verifiedTransactions.isWrittenBy(post.txid, post.address, signedTextOf(post)).catch(() => false);
}

/**
 * Of several signed versions, the one with the longest visible text: a forger can move text into links and tags, where
 * it is hidden.
 */
async function findFullest(versions: Post[]): Promise<Post | undefined> {
  const areSigned = await Promise.all(versions.map(isSigned));
  const sizeOf = ({ caption, message }: Post) => caption.length + message.length;
  return versions.filter((_, i) => areSigned[i]).toSorted((a, b) => sizeOf(b) - sizeOf(a))[0];
}

/** Says nothing about its text, which may have been edited since. */
export async function isSignedByAuthor({ txid, address }: Pick<Post, "txid" | "address">): Promise<boolean> {
  const { verifiedTransactions } = (await loadPlatform()).actions;
  return verifiedTransactions.isSignedBy(txid, address).catch(() => false);
}

/** Compares the shown version with those that the proxies return. */
async function findCorrection(shown: Post, answers: Awaited<ReturnType<typeof fetchFromAll>>): Promise<Correction> {
  if (!answers.length) return undefined;
  const versions = answers.map((answer) => answer.get(shown.txid) ?? null);
  const existing = versions.filter((post) => post !== null);
  const [only] = versions.length < 2 ? versions : [];
  const found = quorumOf(existing, fingerprint) ?? (await findFullest([shown, ...existing])) ?? only;
  if (!found || (found === only && !(await isSignedByAuthor(only)))) return null;
  return fingerprint(found) === fingerprint(shown) ? undefined : found;
}

/** When the proxies disagree on the time, that of the transaction counts. */
async function withVerifiedTime(post: Post, answers: Awaited<ReturnType<typeof fetchFromAll>>): Promise<Post> {
  const times = answers.flatMap((answer) => answer.get(post.txid)?.time ?? []);
  if (times.every((time) => time === post.time)) return post;
  const { verifiedTransactions } = (await loadPlatform()).actions;
  const transaction = await verifiedTransactions.transaction(post.txid).catch(() => undefined);
  return transaction ? { ...post, time: transaction.nTime } : post;
}

async function fetchFromAll(api: Api, txids: string[]) {
  const answers = await askAll(api, POSTS_BY_ID, [txids], signedInAddress());
  return answers.map((answer) => readAnswer(answer, txids));
}

const fetchCorrection = batched(BATCH_MS, async (txids) => {
  const posts = cachedPosts();
  const api = await (await loadPlatform()).readyApi();
  if (api.get.proxies().length < 2) return async () => undefined;
  const answers = await fetchFromAll(api, txids);
  return async (txid: string): Promise<Correction> => {
    if (answers.length < 2) verifications.delete(txid); // another proxy may respond later
    const shown = posts.get(txid);
    const found = shown && (await findCorrection(shown, answers));
    if (found === null) posts.delete(txid);
    if (!shown || found === null) return found;
    const post = await withVerifiedTime(found ?? shown, answers);
    posts.set(txid, post);
    return post === shown ? undefined : post;
  };
});

async function startVerifying(txid: string): Promise<Correction> {
  setTimeout(() => verifications.delete(txid), VERIFIED_TTL_MS);
  try {
    return await fetchCorrection(txid);
  } catch (error) {
    console.warn("[posts] post not verified:", error);
    return undefined;
  }
}

/**
 * Resolves to the correct version if a forged one is shown, to null if none can be trusted, else to undefined. Never
 * rejects.
 */
export function verifyPost(txid: string): Promise<Correction> {
  const verifying = verifications.get(txid) ?? startVerifying(txid);
  verifications.set(txid, verifying);
  void verifying.then((found) => found === null && verifications.delete(txid)); // so that a retry requests it again
  return verifying;
}

/**
 * Before the user signs a comment or rating: throws when the post is not what they have seen, and shows the current
 * version.
 */
export async function requireUnchanged(seen: Post): Promise<void> {
  const posts = cachedPosts();
  const answers = await fetchFromAll(await (await loadPlatform()).readyApi(), [seen.txid]);
  const found = await findCorrection(seen, answers);
  if (found === null) throw PROXIES_DISAGREE;
  if (!found) return;
  posts.set(seen.txid, await withVerifiedTime(found, answers));
  verifications.delete(seen.txid); // its result is outdated
  throw "post_changed";
}
