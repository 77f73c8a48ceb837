/** Puts the site's components into an element of the page, once what they need is loaded. Embedded links open them by name. */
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
import { buildStrip, showStrip, type StripSettings } from "./strips";

/** What callers set; most of it goes on to the component. */
interface Settings extends StripSettings {
  id?: string;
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
 * Settings that a feed receives. A name that isn't listed here doesn't reach the component through
 * `pick`, so a new setting must be added to the list.
 */
const FEED =
  `author video comments openapi renderclbk ready window horizontal loaderkey openPostInWindowMobile opensvi from
  compact r shuffle filterTopAuthors page tags lang period filter ended afterload count playingClbk`.split(/\s+/);
const POSTS = ["comments", "openapi", "renderclbk", "ready", "playingClbk"];
const POST =
  `hr repost level fromempty nocommentcaption comments video autoplay opensvi minimize postclass showrecommendations
  playingClbk jury`.split(/\s+/);

/**
 * Names that the caller didn't set are present with the value undefined. Spread after other
 * values, they would overwrite them, so defaults and fixed values belong behind the spread.
 */
const pick = (settings: Settings, names: string[]) => Object.fromEntries(names.map((name) => [name, settings[name]]));
const ICONS: Record<string, string> = { pay: "fas fa-wallet", auth: "fas fa-user" };

export function openers(platform: Platform) {
  const { app, sdk } = platform;

  // `request` is spread last, so it could replace the common values. A null `done` becomes
  // undefined.
  const load = (el: Target, done: Done, request: Omit<PageRequest, "open">): void =>
    app.nav.api.load({ open: true, el: el ? forCaller(el) : undefined, clbk: done ?? undefined, ...request });
  const named = (id: string) => ({ eid: id, mid: id });
  // Lets the same post or channel be open in two places under different ids: "abc" with an `eid`
  // of "2" gives "abc2".
  const lastOf = (id: string | null, { eid }: Settings) => (id ?? "") + (eid ?? "");

  // `p` must stay the same object that `buildStrip` received: its `hcnt` is read when the posts
  // arrive, and `showStrip` does nothing if there is none.
  function clenta(el: Target, done?: Done, p: Settings = {}): void {
    const hasshares = (posts: unknown) => {
      showStrip(p);
      p.hasshares?.(posts);
    };
    const essenseData = { ...pick(p, FEED), enterFullScreenVideo: p.fullscreenvideo, second: true, hasshares };
    load(el, done, { id: "lenta", animation: false, ...named(p.id ?? makeid()), essenseData });
  }

  // Shows a fixed list of posts. One id or an array both end up as a flat array, and the fixed
  // values come last so that settings can't undo them.
  function lenta(ids: string | string[], el?: Target, done?: Done, p: Settings = {}): void {
    const fixed = { notscrollloading: true, txids: [ids].flat(), second: true, allowblocked: true };
    const essenseData = { ...pick(p, POSTS), enterFullScreenVideo: p.fullscreenvideo, ...fixed };
    load(el, done, { id: "lenta", animation: false, ...named(makeid()), essenseData });
  }

  // Loads the post, then the users that belong to it, and opens the component after both.
  function post(id: string, el?: Target, done?: Done, p: Settings = {}): void {
    const { shares } = sdk.node;
    const eid = lastOf(id, p);
    // The default replaces undefined alone; a caller's false is kept.
    const { openapi = true } = p;
    const essenseData = { ...pick(p, POST), share: id, removemargin: true, eid, openapi };
    const open = () => load(el, done, { href: "post", eid, essenseData });
    shares.getbyid([id], (posts) => shares.users(posts ?? [], open, true));
  }

  // Takes the post object itself, so nothing is fetched. A window is used if no element is given
  // and the caller asks for one, and just then does it enter the history.
  function postpreview(share: hShare, el?: Target, done?: Done, p: Settings = {}): void {
    const eid = "postpreview";
    const inWnd = !el && Boolean(p.inWnd);
    const silent = { comments: "no", video: false, autoplay: false, preview: true };
    const essenseData = { shareobj: share, nocommentcaption: true, eid, ...silent };
    load(el, done, { href: "post", inWnd, history: inWnd, eid, essenseData });
  }

  // With an address the user is loaded first and the channel opens afterwards; without one it
  // opens at once.
  function openChannel(address: string | null, el: Target, done: Done, p: Settings, essenseData: object): void {
    const open = () => load(el, done, { href: "channel", eid: lastOf(address, p), essenseData });
    if (address) void sdk.users.get(address, open);
    else open();
  }
  const connect = (id: string, el?: Target, done?: Done, p: Settings = {}): void =>
    openChannel(id, el, done ?? null, p, { id, connect: true });

  /** By address, or by a name, which a page of the site may have. */
  function channel(id: string | null, el?: Target, done?: Done, p: Settings = {}, additional: Additional = {}): void {
    const name = (id ?? "").replace(/[^\w.]/g, "");
    const address = name.replaceAll(".", "");
    const open = (found: string | null) =>
      openChannel(found, el, done ?? null, p, { id: found, openapi: true, jury: p.jury });
    if (isAddress(address)) return open(address);
    const pages = Object.values(page.__map ?? app.map ?? {});
    // Case is ignored in the comparison, but the page's own spelling of `href` is passed on.
    const href = pages.find((entry) => entry.href?.toLowerCase() === name.toLowerCase())?.href;
    if (href) return route(href, el, done, p, additional);
    sdk.users.addressByName(name, open);
  }

  // The unused settings argument keeps the order of arguments the same as in the other openers.
  function transaction(txid: string, el?: Target, done?: Done, _p?: Settings, { node, verify }: Additional = {}): void {
    load(el, done, { href: "transactionview", eid: makeid(), essenseData: { txid, node, verify } });
  }

  // `commentPs` from `additional` goes before the one in the settings. The id "t1" with comment
  // "c2" gives the `eid` "t1post_c2"; without a comment it ends in "post_".
  function comment(id: string, el?: Target, done?: Done, p: Settings = {}, additional: Additional = {}): void {
    const commentPs = additional.commentPs ?? p.commentPs ?? {};
    const fixed = { txid: id, showall: true, init: true, preview: false, fromtop: true };
    const essenseData = { ...fixed, commentPs, ...pick(p, ["openapi", "jury"]) };
    load(el, done, { id: "comments", eid: `${id}post_${commentPs.commentid ?? ""}`, essenseData });
  }

  /** Gives the picture as a data URL. */
  const editImage = (src: string, p: EditSettings = {}): Promise<string> =>
    new Promise((done, fail) => {
      // `success` reads `original` from this same object again, so a picture that the gallery puts
      // there is the one that gets resized.
      const images = [{ original: src, index: 0 }];
      async function success(_index: number, close: () => void): Promise<void> {
        // A width or height of 0 also takes the default. A failed resize turns into an empty
        // string, which the next check rejects.
        const picture = await resizePromise(images[0].original, p.w || 1920, p.h || 1080).catch(() => "");
        // Needs at least one character after the comma, so "data:image/png;base64," counts as a
        // failure. The gallery is closed on success alone.
        if (!/^data:[^,]*,./.test(picture)) return fail("error");
        close();
        done(picture);
      }
      const crop = { aspectRatio: p.aspectRatio, style: "apply", autoCropArea: p.autoCropArea || 1 };
      const essenseData = { edit: true, initialValue: 0, images, apply: p.apply, crop, success };
      app.nav.api.load({ open: true, id: "imageGalleryEdit", inWnd: true, essenseData });
    });

  // The feed goes into the place that `buildStrip` made, not into `el`. By then `p` has
  // `horizontal` and `window`, which `FEED` passes on.
  const horizontalLenta = (el: Elements, done?: Done, p: Settings = {}): void =>
    buildStrip("horizontalLenta", el, p, (place) => clenta(place, done, p));

  const horizontalSearchUsers = (el: Elements, done?: Done, p: Settings = {}): void =>
    buildStrip("horizontalSearchUsers", el, p, (place) => {
      const loaded = (people: unknown) => {
        showStrip(p);
        p.loaded?.(people);
      };
      // Built inside the callback because `buildStrip` sets `p.window` just before calling it.
      const essenseData = { window: p.window, horizontal: true, loaded, ...pick(p, ["value", "count"]) };
      load(place, done, { id: "searchusers", animation: false, ...named(p.id ?? makeid()), essenseData });
    });

  /** Of what a link from outside asks for. */
  function request(url: string) {
    const { e } = app.localization;
    try {
      const action = sdk.external.type((parameters(url, true) as Record<string, string>).ext);
      // `Object.hasOwn` keeps an action called "constructor" from finding an inherited property
      // and being taken for an icon.
      const sign = Object.hasOwn(ICONS, action) ? icon(ICONS[action]) : "";
      return markup`<b>${sign} ${e(`${action}Link`)}</b>`;
    } catch {
      return markup`${e("undefinedLink")}`;
    }
  }

  /** Only shows where it leads. */
  function route(href: string, el?: Target, done?: Done, _p?: Settings, { url }: Additional = {}): void {
    const address = `https://${app.options.url}/${href}`;
    // A link with "ext=" is shown as the action it asks for; others show their address.
    const shown = url?.includes("ext=")
      ? request(url)
      : markup`<a href="${address}" elementsid="${address}">${icon("fas fa-link")} ${address}</a>`;
    // The links are handed over after the markup is in place, as they must exist by then. With no
    // element the loop does nothing and `done` still runs.
    for (const element of elementsOf(el)) {
      element.innerHTML = String(markup`<div class="internalhalvoralink">${shown}</div>`);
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
