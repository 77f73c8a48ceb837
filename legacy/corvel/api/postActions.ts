/** Entries of the post menu that need more than one call. */
import type { Transaction } from "#entities/platform/chain/index";
import type { Verified } from "#entities/platform/node/quorum";
import { loadVerified } from "#entities/platform/queue/ownTransactions";
import { carries } from "#entities/platform/queue/verifiedTransactions";
import type { hShare } from "../../display/index";
import { settings } from "#shared/config/settings";
import { elementsOf, type Elements } from "../../toolkit/selection";
import { nodeMethods } from "../../sdk/nodeMethods";
import type { Opened, PageRequest } from "../host";
import type { Platform } from "../platform";
import { STORAGE_FULL } from "../sdk/content/localshares/types";
import { confirmSaved } from "../ui/savedPosts";

const page = globalThis as {
  cordova?: { InAppBrowser?: { open(address: string, target: "_system"): void } };
};
const nothing = () => {};

export function createPostActions(platform: Platform) {
  const { app, sdk } = platform;
  const load = (request: Omit<PageRequest, "open">): void => app.nav.api.load({ open: true, ...request });

  function pin(post: hShare, isPinned: boolean, done = nothing): void {
    sdk.user.accSetMy({ pin: isPinned ? post.txid : "" }, (error) =>
      error ? platform.errorHandler(error as Parameters<Platform["errorHandler"]>[0], true) : done(),
    );
  }

  function showUnpinned(post: hShare, el: Elements): void {
    Object.assign(post, { pin: false });
    const table = elementsOf(el)[0]?.closest(".metatable");
    for (const mark of table?.querySelectorAll(".pinnedIcon, .pinnedLabel") ?? []) mark.replaceChildren();
  }

  /** Opens the post in a new tab. On phones it opens on its own page, or in the browser if that page is open already. */
  function openElsewhere(post: hShare): void {
    const isPhone = Boolean(page.cordova);
    const isVideo = post.itisvideo() && !isPhone && !app.mobileview;
    const path = isVideo ? `index?video=1&v=${post.txid}` : `post?s=${post.txid}`;
    const url = `https://${app.options.url ?? settings.platformSite}/${path}`;
    if (!isPhone) open(url, "_blank");
    else if (app.nav.current?.href !== "post") load({ href: path, history: true });
    else page.cordova!.InAppBrowser?.open(url, "_system");
  }

  /**
   * The user will sign the edited post, including all parts that stay unchanged. So the loaded post must be what the user
   * published, not what a proxy made up.
   */
  async function loadForEditing({ txid }: hShare): Promise<Verified<hShare>> {
    const read = (answer: unknown) =>
      app.hsdk.share.cleanData([answer as object[]].flat()).find((post) => post.txid === txid);
    const fingerprint = (answer: unknown) => JSON.stringify(read(answer)?.alias().export());
    const { verifiedTransactions } = app.Actions;
    const me = app.user.address.value!;
    const isSigned = async (answer: unknown, own: Transaction[]) => {
      const record = read(answer)?.alias();
      if (!record) return false;
      if (own.some((transaction) => carries(transaction, record.serialize()))) return true; // an edit
      const original = Object.assign(record, { aliasid: "" }).serialize();
      if (await verifiedTransactions.isWrittenBy(txid, me, original)) return true;
      // if `own` reaches back to the original post, it also has all edits, so the record is none of them
      return own.some((transaction) => transaction.getId() === txid) ? false : undefined;
    };
    const post = read(
      await loadVerified(verifiedTransactions, me, [nodeMethods.posts, [[txid]]], isSigned, fingerprint),
    );
    if (!post) throw "network";
    return post as Verified<hShare>;
  }
  const edit = (post: hShare): void =>
    void loadForEditing(post).then(openEditor, (error) =>
      platform.errorHandler(error as Parameters<Platform["errorHandler"]>[0], true),
    );

  function openEditor(post: Verified<hShare>): void {
    const record = post.alias();
    const empty = { save: nothing, close: nothing, complete: nothing, closeContainer: nothing };
    const { v, version } = record.settings as { v?: string; version?: number };
    if (v === "a" && Number(version) >= 2) {
      const essenseData = { editing: record, ...empty };
      return load({ href: "articlev", inWnd: true, history: Boolean(page.cordova), essenseData });
    }
    const hash = record.shash();
    if (v === "a")
      return load({ href: "article", inWnd: true, history: true, essenseData: { share: record, hash, ...empty } });
    let editor: Opened | undefined;
    const close = () => editor?.container?.close?.();
    load({
      id: "share",
      inWnd: true,
      animation: false,
      _id: post.txid,
      essenseData: { share: record, notClear: true, hash, absolute: true, cancel: close, post: close },
      clbk: (_data, component) => void (editor = component),
    });
  }

  /** Saves the post. Only devices can store its media. */
  function save(post: hShare): void {
    const onDevice = app.savesupported?.();
    if (!onDevice && !app.savesupportedForBrowser?.()) return;
    const profile = app.hsdk.userInfo.get(post.address);
    if (profile) Object.assign(post, { user: profile.export() });
    const store = (isWithoutMedia: boolean): void =>
      void sdk.localshares.saveShare(post, isWithoutMedia ? { doNotSaveMedia: true } : {}).then(
        () => confirmSaved(platform, "postsaved", "gotosaved2", () => app.actions?.scrollToTop?.()),
        (error: unknown) => {
          console.warn("[corvel] post not saved:", error);
          if (error === STORAGE_FULL) platform.errorHandler(error);
        },
      );
    if (!onDevice || !post.itisvideo()) return store(!onDevice);
    const success = (withMedia: boolean) => (withMedia ? platform.ui.saveShare(post, nothing) : store(true));
    load({ id: "downloadMedia", inWnd: true, essenseData: { item: "post", obj: post, success } });
  }

  function deleteSaved({ txid }: hShare, el: Elements): void {
    sdk.localshares.deleteShare(txid).catch((error: unknown) => console.warn("[corvel] saved post:", error));
    if (!app.nav.current?.completeHref?.startsWith("index?r=saved")) return;
    const post = elementsOf(el)[0]?.closest(".share");
    if (post?.id === txid) post.remove();
  }

  return { pin, showUnpinned, openElsewhere, edit, save, deleteSaved };
}
