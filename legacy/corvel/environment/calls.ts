/** Callbacks with which the chat component's calls control the page and the device. */
import { hexDecode } from "../../lib/index";
import type { Platform } from "../platform";

export interface ActiveCall {
  call: unknown;
  ui: CallView;
}

interface CallView {
  /** "mini" is the small window beside the page. */
  view?: string;
  root?: HTMLElement;
}

const STATUS_BAR_DELAY_MS = 100;

export function getCallsOptions(platform: Platform) {
  const { app } = platform;
  const updateStatusBar = () =>
    void setTimeout(() => {
      const { activecall } = platform;
      if (!activecall || activecall.ui.view === "mini") app.mobile?.statusbar?.show();
      else app.mobile?.statusbar?.hide();
    }, STATUS_BAR_DELAY_MS);
  /** Without picture-in-picture, the call continues only if the whole application runs in the background. */
  const setBackgroundMode = async (isOn: boolean) => {
    if (!(await app.mobile?.pip?.supported())) app.mobile?.backgroundMode?.(isOn, "mediaPlayback");
  };
  const onError = (error: unknown) => console.error("[corvel] call:", error);

  const parameters = {
    changeTitle: (text?: string): void => {
      if (text) platform.titleManager?.add(text);
      else platform.titleManager?.clear();
    },
    getUserInfo: async (matrixId: string) => {
      const address = hexDecode(matrixId.replace("@", "").split(":")[0]);
      await app.hsdk.userInfo.load(address);
      return app.hsdk.userInfo.getShortForm(address);
    },
    getWithLocale: (key: string): string => app.localization.e(key),
    onError,
    onInitCall: (): void => {},
    onConnected: (call: unknown, ui: CallView): void => {
      platform.activecall = { call, ui };
      app.mobile?.audiotoggle?.();
      app.playingvideo?.pause?.();
      app.mobile?.unsleep?.(true);
      setBackgroundMode(true).catch(onError);
      updateStatusBar();
    },
    onEnded: (): void => {
      platform.activecall = null;
      app.mobile?.unsleep?.(false);
      setBackgroundMode(false).catch(onError);
      updateStatusBar();
    },
    onIncomingCall: (): void => {
      if (document.fullscreenElement) document.exitFullscreen().catch(() => {});
      app.playingvideo?.pause?.();
    },
    changeView: updateStatusBar,
  };
  return { el: document.getElementById("merelinCalls"), parameters };
}
