/** Offers updates of the older client's desktop shell. Where the shell can, it downloads and installs them itself. */
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import { os } from "../../lib/device";
import { dialog, globalpreloader } from "../../toolkit/index";
import type { Platform } from "../platform";

interface UpdaterMessage {
  type?: string;
  msg?: string;
  linux?: boolean;
  macos?: boolean;
  silent?: boolean;
}

const ASK_INTERVAL_MS = 24 * 3_600_000;

function pageOfRelease(platform: Platform): string | undefined {
  const system = os();
  const { ui } = platform.__applications();
  return system && Object.hasOwn(ui, system) ? ui[system].github?.page : undefined;
}

/** Asks the user when the shell reports an update. The listener stays until the page is closed. */
export function offerShellUpdates(platform: Platform): void {
  const { e } = platform.app.localization;
  let isAsking = false;

  function ask(question: string, later: string, update: () => void): void {
    if (isAsking) return;
    isAsking = true;
    const answered = (work: () => void) => () => {
      isAsking = false;
      work();
    };
    dialog({
      html: e(question),
      btn1text: e("dyes"),
      btn2text: e(later),
      success: answered(update),
      fail: answered(() => void setTimeout(ask, ASK_INTERVAL_MS, question, later, update)),
    });
  }

  desktopIpc?.on("updater-message", (_event, { type, msg, linux, macos, silent }: UpdaterMessage) => {
    if (type !== "info") return;
    if (msg === "update-downloaded")
      ask("e13347", "e13348", () => {
        globalpreloader(true);
        desktopIpc!.send("quitAndInstall");
      });
    if (msg !== "update-available" || !(linux || macos)) return;
    if (linux && silent) {
      for (const mark of document.querySelectorAll<HTMLElement>(".app-update-available")) mark.style.display = "block";
      return;
    }
    const release = pageOfRelease(platform);
    if (release) ask("e13349", "e13348", () => void open(release, "_blank", "noopener"));
  });
}
