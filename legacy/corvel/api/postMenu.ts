/** The menu of a post. The site's template renders it, and the class of each entry names its action. */
import { PROXIES_DISAGREE } from "#entities/platform/node/quorum";
import type { hShare } from "../../display/index";
import { escapeHtml } from "../../article/clean";
import { dialog } from "../../toolkit/index";
import { elementsOf, type Elements } from "../../toolkit/selection";
import type { Platform } from "../platform";
import { createPostActions } from "./postActions";

/** Actions that the feed provides. */
interface FeedActions {
  htls(id: string): void;
  sharesocial(id: string): void;
  complain(id: string): void;
  videoShare(post: hShare): void;
  changeSavingStatus?(txid: string, isDeleted?: boolean): void;
  changeSavingStatusLight?(post: object): void;
}
interface Templates {
  fastTemplate(
    name: string,
    done: (rendered: string, template: (data: object) => string) => void,
    data: object,
    component: string,
  ): void;
}
type Failure = Parameters<Platform["errorHandler"]>[0];

export function createPostMenu(platform: Platform) {
  const { app, sdk } = platform;
  const e = (key: string) => app.localization.e(key);
  const { pin, showUnpinned, openElsewhere, edit, save, deleteSaved } = createPostActions(platform);
  function explain(error: unknown): void {
    if (error) platform.errorHandler(error as Failure, true);
  }
  const onDone = (_result: unknown, error?: unknown): void => explain(error);
  /** Runs the action only if the author's signature confirms the address that the proxies name. */
  const withAuthor =
    (act: (address: string) => void) =>
    ({ txid, address }: hShare): void =>
      void app.Actions.verifiedTransactions
        .author(txid)
        .then((author) => (author === address ? act(address) : Promise.reject(PROXIES_DISAGREE)))
        .catch(explain);
  const ask = (key: string, success: () => void): void =>
    void dialog({ class: "zindex", html: escapeHtml(e(key)), btn1text: e("dyes"), btn2text: e("dno"), success });

  return function metmenu(el: Elements, id: string, feed: FeedActions): void {
    const { actions } = platform.api;
    const { ui } = platform;
    let post = app.hsdk.share.get(id);
    if (!post) return;
    const vibrate = () => app.mobile?.vibration?.small();
    /** Actions by the class of their entry. These make the phone vibrate. */
    const vibrating: Record<string, (post: hShare) => void> = {
      opennewwindow: openElsewhere,
      socialshare: () => feed.sharesocial(id),
      startchat: withAuthor((address) => platform.matrixchat.startchat(address)),
      subscribe: withAuthor((address) => actions.subscribe(address, onDone)),
      unsubscribe: withAuthor((address) => actions.unsubscribe(address, onDone)),
      complain: () => feed.complain(id),
      donate: withAuthor((address) => void ui.wallet.send({ address })),
      remove: ({ txid }) => ask("removePostDialog", () => sdk.node.shares.delete(txid, explain)),
      block: withAuthor((address) => ask("blockUserQ", () => actions.blocking(address, onDone))),
      unblock: withAuthor((address) => ask("e13023", () => actions.unblocking(address, onDone))),
      edit,
      downloadVideo: (shown) =>
        ui.saveShare(shown, (_id, isDeleted) => feed.changeSavingStatus?.(shown.txid, isDeleted), {
          before: feed.changeSavingStatusLight,
          after: feed.changeSavingStatusLight,
        }),
      videoshare: (shown) => feed.videoShare(shown),
      openOriginal: ({ txid }) =>
        app.nav.api.load({
          open: true,
          href: `post?s=${txid}`,
          inWnd: true,
          history: true,
          essenseData: { share: txid },
          clbk: (_data, component) => {
            if (app.nav.wnds) app.nav.wnds.post = component;
          },
        }),
    };
    const silent: typeof vibrating = {
      recommendationinfo: ({ txid }) => {
        const essenseData = { ...sdk.recommendations.sharesinfo[txid], share: txid };
        app.nav.api.load({ open: true, href: "recommendationinfo", inWnd: true, history: true, essenseData });
      },
      pin: (shown) => ask("pinPostDialog", () => pin(shown, true)),
      unpin: (shown) => ask("unpinPostDialog", () => pin(shown, false, () => showUnpinned(shown, el))),
      htls: () => feed.htls(id),
      deleteSavedVideo: (shown) =>
        ui.saveShare(shown, (txid, isDeleted) => feed.changeSavingStatus?.(txid ?? shown.txid, isDeleted)),
      savePost: save,
      deleteSavedPost: (shown) => deleteSaved(shown, el),
    };

    function bind(menu: Elements, _anchor: unknown, close: () => void): void {
      for (const [name, work] of Object.entries({ ...vibrating, ...silent }))
        for (const item of elementsOf(menu)[0].querySelectorAll(`.${name}`))
          item.addEventListener("click", () => {
            if (Object.hasOwn(vibrating, name)) vibrate();
            close();
            work(post!);
          });
    }

    const templates = platform.sm as Templates | undefined;
    if (!templates) return console.warn("[corvel] the page has no templates for the post menu");
    const authorsettings = app.hsdk.accSet.get(post.address) ?? {};
    sdk.ustate.me((mestate) => {
      const data = { share: post, authorsettings, mestate };
      const show = (_rendered: string, template: (data: object) => string): void => {
        const content = () => {
          post = app.hsdk.share.get(id) ?? post;
          return template({ ...data, share: post });
        };
        platform.api.tooltip(el, content, bind);
      };
      templates.fastTemplate("metmenu", show, data, "lenta");
    });
  };
}
