/** Loads the data that a component of the site needs, and opens the component in an element of the page. */
import { makeid } from "#entities/platform/lib/random";
import type { hShare } from "../../display/index";
import { parameters } from "../../lib/index";
import { resizePromise } from "../../lib/pictures";
import { icon } from "../../toolkit/dialog";
import { markup } from "../../toolkit/markup";
import { elementsOf, forCaller, type Elements } from "../../toolkit/selection";
import type { PageRequest } from "../host";
import type { Platform } from "../platform";
import { isAddress } from "../sdk/social/users/names";
import { buildHorizontalList, showHorizontalList, type ListSettings } from "./horizontalList";

/** Settings of the callers. Most are passed to the component. */
interface Settings extends ListSettings {
  id?: string;
  /**
   * Added to the id by `instanceIdOf`, so one post or channel can have several distinct instances.
   */
  eid?: string;
  openapi?: boolean;
  commentPs?: CommentSettings;
  inWnd?: boolean;
  fullscreenvideo?: boolean;
  hasshares?(posts: unknown): void;
  loaded?(people: unknown): void;
  [other: string]: unknown;
}
interface CommentSettings {
  commentid?: string | null;
  parentid?: string | null;
}
interface Additional {
  commentPs?: CommentSettings;
  node?: string | null;
  verify?: unknown;
  /**
   * If it contains `ext=`, `route` describes the requested action instead of linking to the page.
   */
  url?: string;
}
interface EditSettings {
  apply?: unknown;
  aspectRatio?: number;
  autoCropArea?: number;
  w?: number;
  h?: number;
}
type Done = PageRequest["clbk"] | null;
type Target = Elements | null | undefined;

const page = globalThis as { __map?: Record<string, { href?: string }> };

/**
 * Only settings named here reach the feed. `fullscreenvideo` is absent because it is passed under
 * another name, `enterFullScreenVideo`.
 */
const FEED_SETTINGS =
  `author video comments openapi renderclbk ready window horizontal loaderkey openPostInWindowMobile opensvi from
  compact r shuffle filterTopAuthors page tags lang period filter ended afterload count playingClbk`.split(/\s+/);
const POST_LIST_SETTINGS = ["comments", "openapi", "renderclbk", "ready", "playingClbk"];
const POST_SETTINGS =
  `hr repost level fromempty nocommentcaption comments video autoplay opensvi minimize postclass showrecommendations
  playingClbk jury`.split(/\s+/);

/**
 * A setting the caller left out is still a key, with the value undefined. Spread after other
 * values, it would overwrite them, so fixed values of the same name have to come later.
 */
const pick = (settings: Settings, names: string[]) => Object.fromEntries(names.map((name) => [name, settings[name]]));
const ICONS: Record<string, string> = { pay: "fas fa-wallet", auth: "fas fa-user" };

export function createOpeners(platform: Platform) {
  const { app, sdk } = platform;

  // `request` is spread last and wins over the common values. A null `done` or element is passed
  // as undefined.
  const load = (el: Target, done: Done, request: Omit<PageRequest, "open">): void =>
    app.nav.api.load({ open: true, el: el ? forCaller(el) : undefined, clbk: done ?? undefined, ...request });
  const instanceIds = (id: string) => ({ eid: id, mid: id });
  const instanceIdOf = (id: string | null, { eid }: Settings) => (id ?? "") + (eid ?? "");

  /** Opens a feed. Its settings decide which posts it has. */
  function clenta(el: Target, done?: Done, p: Settings = {}): void {
    // Schedules the reveal of a horizontal list, then tells the caller. For an ordinary feed
    // `hcnt` is missing and only the caller's function runs.
    const hasshares = (posts: unknown) => {
      showHorizontalList(p);
      p.hasshares?.(posts);
    };
    const essenseData = { ...pick(p, FEED_SETTINGS), enterFullScreenVideo: p.fullscreenvideo, second: true, hasshares };
    load(el, done, { id: "lenta", animation: false, ...instanceIds(p.id ?? makeid()), essenseData });
  }

  /** Opens a list of the given posts. */
  function lenta(ids: string | string[], el?: Target, done?: Done, p: Settings = {}): void {
    // One id becomes a list of one, and a list stays as it is. These values are spread last, so
    // settings can't change them.
    const fixed = { notscrollloading: true, txids: [ids].flat(), second: true, allowblocked: true };
    const essenseData = { ...pick(p, POST_LIST_SETTINGS), enterFullScreenVideo: p.fullscreenvideo, ...fixed };
    load(el, done, { id: "lenta", animation: false, ...instanceIds(makeid()), essenseData });
  }

  // Gets the post, then the users for it, and only then opens the component, so the author's
  // profile is there when it draws. A missing post counts as an empty list and the component opens
  // anyway.
  function post(id: string, el?: Target, done?: Done, p: Settings = {}): void {
    const { shares } = sdk.node;
    const eid = instanceIdOf(id, p);
    const { openapi = true } = p;
    const essenseData = { ...pick(p, POST_SETTINGS), share: id, removemargin: true, eid, openapi };
    const open = () => load(el, done, { href: "post", eid, essenseData });
    shares.getbyid([id], (posts) => shares.users(posts ?? [], open, true));
  }

  // Shows the given share itself, so nothing is loaded first. Of the settings only `inWnd` is
  // used, and just when there is no element; a preview in a window also sets `history`.
  function postpreview(share: hShare, el?: Target, done?: Done, p: Settings = {}): void {
    const eid = "postpreview";
    const inWnd = !el && Boolean(p.inWnd);
    const silent = { comments: "no", video: false, autoplay: false, preview: true };
    const essenseData = { shareobj: share, nocommentcaption: true, eid, ...silent };
    load(el, done, { href: "post", inWnd, history: inWnd, eid, essenseData });
  }

  // Requests the profile before opening. With a null address there is nothing to request, and the
  // instance id consists of the caller's suffix alone.
  function openChannel(address: string | null, el: Target, done: Done, p: Settings, essenseData: object): void {
    const open = () => load(el, done, { href: "channel", eid: instanceIdOf(address, p), essenseData });
    if (address) void sdk.users.get(address, open);
    else open();
  }
  // Passes the id on as an address, without the lookup by name that `channel` does.
  const connect = (id: string, el?: Target, done?: Done, p: Settings = {}): void =>
    openChannel(id, el, done ?? null, p, { id, connect: true });

  /** `id` is an address or a user's name. If a page of the site has that name, a link to the page is shown instead. */
  function channel(id: string | null, el?: Target, done?: Done, p: Settings = {}, additional: Additional = {}): void {
    // Spaces and other punctuation are dropped, but the name keeps its dots, since `anna.k` and
    // `annak` can be two users. Only the test for an address ignores dots.
    const name = (id ?? "").replace(/[^\w.]/g, "");
    const address = name.replaceAll(".", "");
    const open = (found: string | null) =>
      openChannel(found, el, done ?? null, p, { id: found, openapi: true, jury: p.jury });
    // The order decides between equal names: an address comes first, then a page of the site, and
    // a user's name last. A name without a user opens the channel with a null id.
    if (isAddress(address)) return open(address);
    const pages = Object.values(page.__map ?? app.map ?? {});
    const href = pages.find((entry) => entry.href?.toLowerCase() === name.toLowerCase())?.href;
    if (href) return route(href, el, done, p, additional);
    sdk.users.addressByName(name, open);
  }

  function transaction(txid: string, el?: Target, done?: Done, _p?: Settings, { node, verify }: Additional = {}): void {
    // The random id gives each call its own instance, even for the same transaction.
    load(el, done, { href: "transactionview", eid: makeid(), essenseData: { txid, node, verify } });
  }

  function comment(id: string, el?: Target, done?: Done, p: Settings = {}, additional: Additional = {}): void {
    // The first source that is set is used whole; the two aren't merged.
    const commentPs = additional.commentPs ?? p.commentPs ?? {};
    const fixed = { txid: id, showall: true, init: true, preview: false, fromtop: true };
    const essenseData = { ...fixed, commentPs, ...pick(p, ["openapi", "jury"]) };
    // For the post `abc` and the comment `c1` this is `abcpost_c1`, and without a comment
    // `abcpost_`.
    load(el, done, { id: "comments", eid: `${id}post_${commentPs.commentid ?? ""}`, essenseData });
  }

  /** Resolves with the picture as a data URL. */
  const editImage = (src: string, p: EditSettings = {}): Promise<string> =>
    new Promise((done, fail) => {
      const images = [{ original: src, index: 0 }]; // the editor replaces `original` with the edited picture
      async function success(_index: number, close: () => void): Promise<void> {
        // A size of 0 counts as not given. A failed resize becomes an empty text, which the next
        // check rejects, so both kinds of failure end in the same error.
        const picture = await resizePromise(images[0].original, p.w || 1920, p.h || 1080).catch(() => "");
        // Requires at least one character after the comma, so an empty data URL is refused as
        // well. The editor closes only after this check has passed.
        if (!/^data:[^,]*,./.test(picture)) return fail("error");
        close();
        done(picture);
      }
      const crop = { aspectRatio: p.aspectRatio, style: "apply", autoCropArea: p.autoCropArea || 1 };
      const essenseData = { edit: true, initialValue: 0, images, apply: p.apply, crop, success };
      app.nav.api.load({ open: true, id: "imageGalleryEdit", inWnd: true, essenseData });
    });

  // `buildHorizontalList` writes `hcnt` and `window` into `p` before it calls back. The same
  // object has to go to `clenta`; a copy made earlier would lack both.
  const horizontalLenta = (el: Elements, done?: Done, p: Settings = {}): void =>
    buildHorizontalList("horizontalLenta", el, p, (container) => clenta(container, done, p));

  const horizontalSearchUsers = (el: Elements, done?: Done, p: Settings = {}): void =>
    buildHorizontalList("horizontalSearchUsers", el, p, (container) => {
      const loaded = (people: unknown) => {
        showHorizontalList(p);
        p.loaded?.(people);
      };
      // `p.window` has its value only inside this callback, so the settings can't be collected
      // before it.
      const essenseData = { window: p.window, horizontal: true, loaded, ...pick(p, ["value", "count"]) };
      load(container, done, { id: "searchusers", animation: false, ...instanceIds(p.id ?? makeid()), essenseData });
    });

  /** Names the action that a link from another site asks for. */
  function describeAction(url: string) {
    const { e } = app.localization;
    try {
      const action = sdk.external.type((parameters(url, true) as Record<string, string>).ext);
      // Checks own keys only, so an action called `constructor` doesn't pick up an inherited
      // property. An action without an icon still gets its text: `pay` leads to `payLink`.
      const symbol = Object.hasOwn(ICONS, action) ? icon(ICONS[action]) : "";
      return markup`<b>${symbol} ${e(`${action}Link`)}</b>`;
    } catch {
      return markup`${e("undefinedLink")}`;
    }
  }

  /** Shows a link to the page, without opening it. */
  function route(href: string, el?: Target, done?: Done, _p?: Settings, { url }: Additional = {}): void {
    const address = `https://${app.options.url}/${href}`;
    const content = url?.includes("ext=")
      ? describeAction(url)
      : markup`<a href="${address}" elementsid="${address}">${icon("fas fa-link")} ${address}</a>`;
    // Without an element nothing is shown, but `done` still runs below.
    for (const element of elementsOf(el)) {
      element.innerHTML = String(markup`<div class="internalhalvoralink">${content}</div>`);
      // Comes after the assignment, which has just replaced the link elements.
      app.nav.api.links(null, forCaller(element));
    }
    done?.();
  }

  return {
    clenta,
    lenta,
    post,
    postpreview,
    connect,
    channel,
    transaction,
    comment,
    editImage,
    horizontalSearchUsers,
    horizontalLenta,
    route,
  };
}
