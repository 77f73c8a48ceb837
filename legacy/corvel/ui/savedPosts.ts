/** Saves posts and their videos for use without a network. */
import { escapeHtml } from "../../article/clean";
import type { hShare } from "../../display/index";
import { topPreloader2 } from "../../lib/index";
import { dialog, menuDialog, sitemessage } from "../../toolkit/index";
import type { Platform } from "../platform";
import type { SaveOptions } from "../sdk/content/localshares/types";

/**
 * Called without arguments after a save or a failure, and with the id and `true` after a deletion.
 */
type Done = (txid?: string, isDeleted?: true) => void;

const MESSAGE_MS = 5000;
const NO_DATA = "Error, cannot find data for this video";
const LIVE = "Please wait, you will be able to download the video when the broadcast recording appears";
const RAW = "Please wait, the video hasn't been transcoded yet";

/** Shows a message with a button that opens the list of saved posts. */
export function confirmSaved({ app }: Platform, message: string, button: string, opened?: () => void): void {
  const { e } = app.localization;
  const show = (): void => {
    app.nav.api.load({ open: true, href: "index?r=saved", history: true, handler: true });
    opened?.();
  };
  sitemessage(e(message), null, MESSAGE_MS, { action: { text: e(button), do: show } });
}

export const createPostSaver = (platform: Platform) =>
  function saveShare(post: hShare, done?: Done | null, options?: SaveOptions): void {
    const { app, sdk } = platform;
    const { localshares, videos } = sdk;
    const { e } = app.localization;
    const { txid } = post;

    const fail = (reason: unknown): void => {
      // Pausing isn't an error: there is no message, and `done` isn't called yet. A later call of
      // `saveShare` finds the post in `paused` and continues.
      if (reason === "paused") return;
      sitemessage(String(reason));
      topPreloader2(100);
      done?.();
    };
    const explain = (html: string) => void dialog({ class: "one", html, btn1text: e("daccept") });

    async function save(resolutionId?: number | string): Promise<void> {
      const progress = (_kind: string, percent: number) => topPreloader2(percent, e("downloadingVideo"));
      try {
        // `options` is spread last, so a caller's own `progress` or `resolutionId` replaces the
        // values chosen here.
        await localshares.saveShare(post, { progress, resolutionId, ...options });
      } catch (reason) {
        return fail(reason);
      }
      confirmSaved(platform, "successdownloaded", "gotosaved");
      topPreloader2(100);
      done?.();
    }
    // `fail` is the second argument of `then`, so it handles a failed deletion but not an error
    // thrown by `done`.
    const remove = (): void => void localshares.deleteShare(txid).then(() => done?.(txid, true), fail);
    const item = (text: string, work: () => unknown) => ({
      text,
      action: (close: () => void) => {
        // The menu closes at once, while a download or deletion goes on in the background.
        void work();
        close();
      },
    });

    // The order of these checks matters. A running download ignores further calls, a paused one
    // continues without asking again, and a saved post offers only its deletion. The video's data
    // is needed only for a new download.
    if (localshares.saving[txid]) return;
    // Tests for the key with `in`, because the stored resolution id itself could be falsy. Passing
    // it on keeps the quality that was chosen first.
    if (txid in localshares.paused) return void save(localshares.paused[txid]);
    if (localshares.storage[txid]) return void menuDialog({ items: [item(e("deleteVideoDialog"), remove)] });
    const original = videos.storage[post.url]?.data?.original;
    if (!original) return fail(NO_DATA);
    if (original.isLive) return explain(LIVE);
    // Only the first playlist is used. If it is missing or has no files, the user is told to wait
    // for the transcoding.
    const files = original.streamingPlaylists?.[0]?.files ?? [];
    if (!files.length) return explain(RAW);
    // the labels come from the video's server
    const items = files.map(({ resolution }) =>
      item(escapeHtml(resolution.label ?? resolution.id), () => save(resolution.id)),
    );
    menuDialog({ header: e("selectQuality"), items });
  };
