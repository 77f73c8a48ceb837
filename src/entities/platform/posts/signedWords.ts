/**
 * One proxy could put any words under an author's name. A post shows at once; meanwhile all proxies are asked for those on the screen.
 * Where they differ, the words count that two tell, or whose hash the author has signed with the post. Where nothing proves any, as may be
 * after an edit, everything stays as it is: no honest post is refused. The worst that one proxy can do is to undo an edit.
 */
import { utf8ToBytes } from "@noble/hashes/utils.js";
import { onAccountChange } from "../accountChange";
import { loadPlatform } from "../appInitializer";
import { signedInAddress } from "../instance";
import { chainLibrary, type Api } from "../legacy";
import { withoutThoseBehind } from "../node/behind";
import { agreedBy, askEach } from "../node/witnesses";
import { batched } from "./batch";
import { cachedPosts, POSTS_BY_ID, readAnswer } from "./postCache";
import type { Post } from "./types";

/** The cards of a screen come one after the other. */
const BATCH_MS = 300;

let compared = new Map<string, Promise<Post | undefined>>();
onAccountChange(() => (compared = new Map()));

const wordsOf = ({ url, caption, message, tags, images }: Post): string =>
  [url, caption, message, tags.join(), images.join()].join("");

/** The hash is that of the words, as the author's client has run them together, and of the id of a reposted post. */
async function isSigned(post: Post): Promise<boolean> {
  const { actions } = await loadPlatform();
  const { crypto, script } = chainLibrary();
  const hash = String(crypto.hash256(utf8ToBytes(wordsOf(post) + (post.repost?.txid ?? ""))));
  const { outs } = await actions.provenOutputs.transaction(post.txid);
  return outs.some((output) => (script.decompile(output.script) ?? []).some((part) => String(part) === hash));
}

/** What to show in place of a post; nothing while that is as good as any. */
async function correct(api: Api, shown: Post, answers: Awaited<ReturnType<typeof askForAll>>) {
  const { txid } = shown;
  const isOther = (post?: Post) => post && wordsOf(post) !== wordsOf(shown);
  const told = answers.flatMap(({ answer }) => answer.get(txid) ?? []);
  if (!told.some(isOther)) return undefined;
  const agreed = agreedBy(told, wordsOf);
  if (agreed) return isOther(agreed) ? agreed : undefined;
  if (await isSigned(shown)) return undefined;
  // one that is behind still has the words from before an edit
  for (const { answer } of await withoutThoseBehind(api, signedInAddress() ?? "", answers)) {
    const post = answer.get(txid);
    if (post && isOther(post) && (await isSigned(post))) return post;
  }
  return undefined;
}

async function askForAll(api: Api, txids: string[]) {
  const answers = await askEach<unknown>(api, POSTS_BY_ID, [txids]);
  return answers.map(({ proxy, answer }) => ({ proxy, answer: readAnswer(answer, txids) }));
}

const ask = batched(BATCH_MS, async (txids) => {
  const posts = cachedPosts();
  const api = await (await loadPlatform()).readyApi();
  const answers = api.get.proxies().length > 1 ? await askForAll(api, txids) : [];
  return async (txid: string): Promise<Post | undefined> => {
    const shown = posts.get(txid);
    const found = shown && (await correct(api, shown, answers));
    if (found) posts.set(txid, found);
    return found;
  };
});

async function compare(txid: string): Promise<Post | undefined> {
  try {
    return await ask(txid);
  } catch (error) {
    console.warn("[posts] words not compared:", error);
    return undefined;
  }
}

/** The post with its author's words, where a proxy has shown others; else nothing. Never rejects. */
export function findTruePost(txid: string): Promise<Post | undefined> {
  const comparing = compared.get(txid) ?? compare(txid);
  compared.set(txid, comparing);
  return comparing;
}
