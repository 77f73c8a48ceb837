/** Tracks whether the page has the focus, and updates its data when the user returns. */
import { isInStandaloneMode } from "#entities/platform/lib/device";
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import { sleep } from "#shared/lib/async/timeout";
import type { Platform } from "../platform";

const LONG_ABSENCE_S = 120;
const LEAVE_CHANNELS = ["win-hide", "win-minimize", "pause-message"];
const RETURN_CHANNELS = ["win-restore", "resume-message"];
const CLOSE_DELAY_MS = 200;
const SYNC_DELAY_MS = 500;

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
      document.addEventListener("pause", this.#onLeave, { signal });
      document.addEventListener("resume", this.#onReturn, { signal });
      return;
    }
    addEventListener("blur", this.#onLeave, { signal });
    addEventListener("focus", this.#onReturn, { signal });
    this.#setShellListeners("on");
  };

  destroy = (): void => {
    if (this.#listening) this.#setShellListeners("off");
    this.#listening?.abort();
    this.#listening = undefined;
  };

  #setShellListeners(method: "on" | "off"): void {
    for (const channel of LEAVE_CHANNELS) desktopIpc?.[method](channel, this.#onLeave);
    for (const channel of RETURN_CHANNELS) desktopIpc?.[method](channel, this.#onReturn);
    desktopIpc?.[method]("win-cross", this.#onClose);
  }

  /** The user closes the desktop shell's window, but the shell keeps running. */
  #onClose = (): void =>
    void setTimeout(() => {
      const { app, focus } = this.#platform;
      if (!focus && !app.pipwindow?.playing) app.playingvideo?.pause?.();
    }, CLOSE_DELAY_MS);

  #onLeave = (): void => {
    if (!this.#platform.focus) return; // a shell may report it through several channels
    this.#platform.focus = false;
    this.#leftAt = this.#platform.currentTime();
    this.#platform.clbks.unfocus();
    this.#startPictureInPicture().catch(warn);
  };

  /** Keeps a call or a playing video visible in front of other applications. */
  async #startPictureInPicture(): Promise<void> {
    const { activecall, app } = this.#platform;
    const pip = app.mobile?.pip;
    if (activecall) {
      if (!page.cordova || !(await pip?.supported())) return;
      activecall.ui.view = "mini";
      await pip!.enable(activecall.ui.root);
    } else if (app.pipwindow?.playing) await pip?.enable(app.pipwindow.el);
  }

  #onReturn = (): void => {
    const { app, matrixchat, titleManager, ws } = this.#platform;
    const secondsAway = this.#leftAt === undefined ? 0 : this.#platform.currentTime() - this.#leftAt;
    this.#leftAt = undefined;
    this.#platform.focus = true;
    const isLong = secondsAway > LONG_ABSENCE_S;
    if (isLong && (page.cordova || desktopIpc || isInStandaloneMode())) {
      this.#platform.clearStorageLight();
      app.Actions.getCurrentAccount()?.updateUnspents(secondsAway).catch(warn);
    }
    desktopIpc?.send("electron-notification-close", "all");
    if (isLong && page.cordova) this.#syncChat(matrixchat).catch(warn);
    ws?.resumeToasts();
    ws?.getMissed().catch(warn);
    this.#platform.clbks.focus(secondsAway);
    titleManager?.clear();
  };

  async #syncChat(chat: Platform["matrixchat"]): Promise<void> {
    await chat.wait();
    await sleep(SYNC_DELAY_MS);
    await chat.core?.mtrx.fastsync();
  }
}
