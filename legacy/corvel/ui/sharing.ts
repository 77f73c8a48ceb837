/** Dialogs for sharing posts and links, and actions that links from other sites ask for. */
import { parameters, superXSS } from "../../lib/index";
import { globalpreloader, sitemessage } from "../../toolkit/index";
import type { Platform } from "../platform";

interface SharedText {
  title?: string;
  text?: { body?: string };
  image?: string;
  images?: string[];
  tags?: string[];
}
interface Sharing {
  sharing?: SharedText;
  url?: string;
}
interface NewPost {
  name?: string;
  images?: string[];
  description?: string;
  tags?: string[];
  url?: string;
  repost?: string;
  videoLink?: string;
  /** The editor doesn't store a draft. */
  dontsave?: boolean;
  onPost?(): void;
}
interface ShareDialog extends Sharing {
  embedding?: object;
  canmakepost?: boolean;
}
interface OutsideRequest {
  action: string;
  tags?: string[];
  description?: string;
  url?: string;
}

const OPEN_DELAY_MS = 50;

export function createSharingDialogs(platform: Platform) {
  const { app, sdk } = platform;

  /** Removes markup that could run scripts from the shared texts. */
  function getSocialsharePostParams({ sharing: shared, url }: Sharing): NewPost {
    const post: NewPost = { dontsave: true, description: "" };
    if (shared) {
      const { title, text, image, images = [], tags = [] } = shared;
      // Empty parts are skipped, and each remaining one ends with a line break. A title "Birds"
      // with a link gives "Birds", an empty line and the link, because the link adds another break
      // before itself.
      for (const part of [title, text?.body]) if (part) post.description += `${superXSS(part)}\n`;
      // A single `image` takes precedence over the list in `images`.
      post.images = (image ? [image] : images).map((address) => superXSS(address));
      post.tags = tags;
    }
    if (url) {
      // The `ref` parameter is removed before cleaning, and the same result is used for the link
      // field and in the description. A link without other text is the whole description.
      post.url = superXSS(app.nav.api.history.removeParametersFromHref(url, ["ref"]));
      post.description += (post.description && "\n") + post.url;
    }
    return post;
  }

  // A given `path` wins over `url` and is joined to the application's own host. The other fields
  // of the argument end up in `p`, from which only `sharing` is used.
  function socialshare(path?: string, { url, embedding, canmakepost, ...p }: ShareDialog = {}): void {
    app.nav.api.load({
      open: true,
      href: "socialshare2",
      inWnd: true,
      history: true,
      essenseData: {
        url: path ? `https://${app.options.url}/${path}` : url,
        caption: app.localization.e("e13133"),
        sharing: p.sharing ?? null,
        embedding: embedding ?? null,
        notincludedRef: true,
        canmakepost,
      },
    });
  }

  /** Opens the editor for a new post. */
  function share({ onPost, dontsave, ...post }: NewPost): void {
    // `onPost` and `dontsave` are taken out of `post` before the spread. A video link turns drafts
    // off even if the caller passes `dontsave: false`.
    const essenseData = {
      ...post,
      close: () => {},
      post: () => onPost?.(),
      absolute: true,
      dontsave: Boolean(post.videoLink || dontsave),
    };
    // The preloader appears before the delay, so the user sees a reaction at once. It stays until
    // the editor's `clbk` runs.
    globalpreloader(true, true);
    setTimeout(() => {
      const names = { eid: "postin", mid: "postin" };
      const clbk = () => globalpreloader(false);
      app.nav.api.load({ open: true, id: "share", inWnd: true, ...names, essenseData, clbk });
    }, OPEN_DELAY_MS);
  }

  /** Asks guests to register first. */
  function external(request: OutsideRequest): void {
    const { action, tags, description, url } = request;
    // Each action has its own localization key: "share" gives "external_sharelink_reg".
    const text = `external_${action}link_reg`;
    sdk.user.stateAction(
      () => {
        // Sharing goes straight to the editor with only these fields. Other actions open a page
        // that receives the whole request.
        if (action === "share") return share({ tags, description, url, dontsave: true });
        app.nav.api.load({
          open: true,
          href: "external",
          inWnd: true,
          essenseData: { action, parameters: request },
        });
      },
      { text, success: "rcontinue", cancel: "dcancel" },
    );
  }

  /** Runs the action in the page's address. Returns true if there is one. */
  function externalFromCurrentUrl(): true | undefined {
    const { ext } = parameters() as { ext?: string };
    if (!ext) return undefined;
    try {
      // `getFromHash` throws if the request is damaged, and the catch below shows the reason to
      // the user. True means that the request was passed on, not that the user has finished the
      // action.
      external(sdk.external.getFromHash(ext));
      return true;
    } catch (error) {
      console.error("[corvel] link from outside:", error);
      sitemessage(String(error));
      return undefined;
    }
  }

  return { getSocialsharePostParams, socialshare, share, external, externalFromCurrentUrl };
}
