/** Knows whether the user looks at the page, and brings it up to date when he comes back. */
import { isInStandaloneMode } from "#entities/platform/lib/device";
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import { sleep } from "#shared/lib/async/timeout";
import type { Platform } from "../platform";

const LONG_AWAY_S = 120;
const LEAVING = ["win-hide", "win-minimize", "pause-message"];
const RETURNING = ["win-restore", "resume-message"];
const CLOSE_MS = 200;
const SYNC_AFTER_MS = 500;

const page = globalThis as { cordova?: unknown };
const warn = (error: unknown) => console.warn("[corvel]", error);

export class FocusListener {
  readonly #platform: Platform;
  #listening?: AbortController;
  #leftAt?: number;

  constructor(platform: Platform) {
    this.#platform = platform;
    globalThis.window?.focus();
    platform.focus = true;
  }

  init = (): void => {
    this.destroy();
    this.#listening = new AbortController();
    const { signal } = this.#listening;
    if (page.cordova) {
      document.addEventListener("pause", this.#left, { signal });
      document.addEventListener("resume", this.#returned, { signal });
      return;
    }
    addEventListener("blur", this.#left, { signal });
    addEventListener("focus", this.#returned, { signal });
    this.#eachChannel("on");
  };

  destroy = (): void => {
    if (this.#listening) this.#eachChannel("off");
    this.#listening?.abort();
    this.#listening = undefined;
  };

  #eachChannel(change: "on" | "off"): void {
    for (const channel of LEAVING) desktopIpc?.[change](channel, this.#left);
    for (const channel of RETURNING) desktopIpc?.[change](channel, this.#returned);
    desktopIpc?.[change]("win-cross", this.#closed);
  }

  /** The desktop shell's window is closed, but goes on in the background. */
  #closed = (): void =>
    void setTimeout(() => {
      const { app, focus } = this.#platform;
      if (!focus && !app.pipwindow?.playing) app.playingvideo?.pause?.();
    }, CLOSE_MS);

  #left = (): void => {
    if (!this.#platform.focus) return; // a shell tells it in several ways
    this.#platform.focus = false;
    this.#leftAt = this.#platform.currentTime();
    this.#platform.clbks.unfocus();
    this.#keepInSight().catch(warn);
  };

  /** A call or a video goes on beside other applications. */
  async #keepInSight(): Promise<void> {
    const { activecall, app } = this.#platform;
    const pip = app.mobile?.pip;
    if (activecall) {
      if (!page.cordova || !(await pip?.supported())) return;
      activecall.ui.view = "mini";
      await pip!.enable(activecall.ui.root);
    } else if (app.pipwindow?.playing) await pip?.enable(app.pipwindow.el);
  }

  #returned = (): void => {
    const { app, matrixchat, titleManager, ws } = this.#platform;
    const away = this.#leftAt === undefined ? 0 : this.#platform.currentTime() - this.#leftAt;
    this.#leftAt = undefined;
    this.#platform.focus = true;
    const isLong = away > LONG_AWAY_S;
    if (isLong && (page.cordova || desktopIpc || isInStandaloneMode())) {
      this.#platform.clearStorageLight();
      app.Actions.getCurrentAccount()?.updateUnspents(away).catch(warn);
    }
    desktopIpc?.send("electron-notification-close", "all");
    if (isLong && page.cordova) this.#syncChat(matrixchat).catch(warn);
    ws?.resumeToasts();
    ws?.getMissed().catch(warn);
    this.#platform.clbks.focus(away);
    titleManager?.clear();
  };

  async #syncChat(chat: Platform["matrixchat"]): Promise<void> {
    await chat.wait();
    await sleep(SYNC_AFTER_MS);
    await chat.core?.mtrx.fastsync();
  }
}
