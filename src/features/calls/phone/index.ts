/** What calls need on phones beside what they need everywhere. Browsers don't load it. */
import { NativeWebRTC } from "#shared/native/nativeWebRtc";
import { isAndroid } from "#shared/native/platform";
import { systemCalls } from "#shared/native/systemCalls";
import { followCamera } from "../controls";
import { hangup } from "../service";
import { useCallStore } from "../store";
import { setupAudioWatchdog } from "./audioWatchdog";
import { followCallScreen } from "./callScreen";
import { installNativeWebRTC } from "./install";
export { ringForPush, takeOverRinging } from "./ringing";
import { followScreenChoices } from "./screenChoices";

async function followOwnScreen(): Promise<void> {
  await NativeWebRTC.addListener("onNativeHangup", hangup);
  await NativeWebRTC.addListener("onNativeVideoToggle", ({ enabled }) => {
    if (useCallStore().videoMuted === enabled) void followCamera(!enabled);
  });
}

/** Each part works without the others: an older shell may not have them all. */
export function startPhoneCalls(): void {
  followCallScreen();
  const parts = [followScreenChoices(), setupAudioWatchdog(), systemCalls.requestAudioPermission()];
  if (isAndroid) parts.push(installNativeWebRTC(), followOwnScreen());
  for (const part of parts) part.catch((error: unknown) => console.warn("[NativeCallBridge]", error));
}
