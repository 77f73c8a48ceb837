/** Translations of posts and comments, loaded from the platform's translation proxy. */
import type { hComment, hShare } from "../../../display/index";
import type { Platform } from "../../platform";

/** By id, then by language. */
type Translations<T> = Record<string, Record<string, T>>;

const newTable = () => Object.create(null);
const empty = () => ({
  share: newTable() as Translations<hShare>,
  comment: newTable() as Translations<hComment>,
});

export class Translate {
  readonly #platform: Platform;
  storage = empty();
  #selection?: { account: string | null; state: Record<"share" | "comment", Record<string, string>> };

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** The language that the user has chosen for each post or comment. Empty again after a sign-in. */
  get state() {
    const account = this.#platform.app.user.address.value;
    if (this.#selection?.account !== account)
      this.#selection = { account, state: { share: newTable(), comment: newTable() } };
    return this.#selection!.state;
  }

  forget = (): void => void (this.storage = empty());

  async #request(kind: "share" | "comment", id: string, language: string): Promise<any> {
    const storage = this.storage[kind];
    const cached = storage[id]?.[language];
    if (cached) return cached;
    const { api, hsdk } = this.#platform.app;
    const [answer] = [await api.translate[kind](id, language)].flat();
    if (!answer || !Object.keys(answer).length) throw "translate.clean";
    const [translation] = hsdk[kind].cleanData([answer]);
    (storage[id] ??= newTable())[language] = translation as any; // `kind` decides the type of both
    return translation;
  }

  readonly share = {
    /** Returns the post's and the user's language, or an empty list if they are the same or unknown. */
    needtranslate: (txid: string): string[] => {
      const { share, userInfo } = this.#platform.app.hsdk;
      const languages = [share.get(txid)?.language, userInfo.getmy()?.language];
      const [from, to] = languages;
      return from && to && from !== to ? [from, to] : [];
    },
    /** The language to show. A chosen language counts only once the translation is loaded. */
    lang: (txid: string): string | undefined => {
      const chosen = this.state.share[txid];
      return this.storage.share[txid]?.[chosen] ? chosen : this.#platform.app.hsdk.share.get(txid)?.language;
    },
    get: (txid: string): hShare | undefined => this.storage.share[txid]?.[this.share.lang(txid) ?? ""],
    set: (txid: string, language: string): void => void (this.state.share[txid] = language),
    /** Undefined if the post is written in that language. */
    request: async (txid: string, language: string): Promise<hShare | undefined> =>
      this.#platform.app.hsdk.share.get(txid)?.language === language
        ? undefined
        : this.#request("share", txid, language),
  };

  readonly comment = {
    needtranslate: (_id: string): void => {},
    lang: (_id: string): void => {},
    set: (id: string, language: string): void => void (this.state.comment[id] = language),
    request: (id: string, language: string): Promise<hComment> => this.#request("comment", id, language),
  };
}
