/** Asks readers to follow an author, a few times a day. */
import type { PageRequest } from "../host";
import type { Platform } from "../platform";
import { elementsOf, forCaller, type Elements } from "../../toolkit/selection";

const DAY_S = 86_400;
const MAX_PER_DAY = 4;
/** The first banners of a day name no author. */
const MAX_GENERAL = 2;
/** Stored in place of the count when the user switches the banners off. */
const SWITCHED_OFF = -1;

interface Shown {
  count: number;
  /** When the count began, in seconds. */
  next: number;
}

function readShown(): Shown {
  try {
    return { count: 0, next: 0, ...JSON.parse(localStorage.getItem("commentBanner") ?? "{}") };
  } catch {
    return { count: 0, next: 0 };
  }
}

/** Authors for whom the user doesn't want a banner. Undefined if the stored list is damaged. */
function readUnwanted(): unknown[] | undefined {
  try {
    const list: unknown = JSON.parse(localStorage.getItem("blockBanner") ?? "[]");
    return Array.isArray(list) ? list : undefined;
  } catch {
    return undefined;
  }
}

export const createCommentBanner = ({ app, sdk }: Platform) =>
  /** Returns true when the user has switched the banners off. */
  function showCommentBanner(
    contextElem?: Elements | null,
    done?: (banner: unknown) => void,
    address?: string,
    block?: boolean,
  ): true | undefined {
    const me = sdk.user.me();
    const slot = elementsOf(contextElem)[0]?.querySelector(".bannerComment");
    if (!me?.regdate || !slot) return undefined;
    const el = forCaller(slot);

    function open(author?: string): void {
      app.Logger?.info?.({ actionId: "COMMENT_BANNER_ALLOWED", value: true });
      const clbk: PageRequest["clbk"] = (_data, banner) => {
        done?.(banner);
        if (elementsOf(banner?.el)[0]?.localName === "div")
          app.Logger?.info?.({ actionId: "COMMENT_BANNER_SHOWED", value: "HTMLDivElement" });
      };
      app.nav.api.load({ open: true, id: "commentBanner", el, essenseData: { address: author, block }, clbk });
    }

    if (block) {
      if (readUnwanted()?.includes(address) === false) open(address);
      return undefined;
    }
    const { count, next } = readShown();
    if (count === SWITCHED_OFF) return true;
    const now = Date.now() / 1000;
    if (now - me.regdate.getTime() / 1000 < DAY_S) return void open();
    if (address && me.relation(address, "subscribes")) return undefined;
    const isNew = Math.floor(now) - DAY_S > next;
    const shown: Shown = isNew ? { count: 1, next: now } : { count: count + 1, next };
    if (shown.count > MAX_PER_DAY) return undefined;
    open(shown.count > MAX_GENERAL ? address : undefined);
    try {
      localStorage.setItem("commentBanner", JSON.stringify(shown));
    } catch (error) {
      console.warn("[corvel] banner not counted:", error);
    }
    return undefined;
  };
