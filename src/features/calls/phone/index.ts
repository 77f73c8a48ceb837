/** The part of calls that only the phone applications load. */
import { NativeWebRTC } from "#shared/native/nativeWebRtc";
import { isAndroid } from "#shared/native/platform";
import { systemCalls } from "#shared/native/systemCalls";
import { applyCameraState } from "../controls";
import { hangup } from "../service";
import { useCallStore } from "../store";
import { setupAudioWatchdog } from "./audioWatchdog";
import { syncCallScreen } from "./callScreen";
import { installNativeWebRTC } from "./install";
import { listenToScreenChoices } from "./screenChoices";

export { ringForPush, takeOverRinging } from "./ringing";

async function listenToCallScreen(): Promise<void> {
  await NativeWebRTC.addListener("onNativeHangup", hangup);
  await NativeWebRTC.addListener("onNativeVideoToggle", ({ enabled }) => {
    if (useCallStore().videoMuted === enabled) void applyCameraState(!enabled);
  });
}

/** The parts are independent, as an older shell may lack some. */
export function startPhoneCalls(): void {
  syncCallScreen();
  const parts = [listenToScreenChoices(), setupAudioWatchdog(), systemCalls.requestAudioPermission()];
  if (isAndroid) parts.push(installNativeWebRTC(), listenToCallScreen());
  for (const part of parts) part.catch((error: unknown) => console.warn("[NativeCallBridge]", error));
}
