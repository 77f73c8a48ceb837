/** A phone's sound can be left in call mode after a call, or be taken away during one. */
import { onAppState } from "#shared/native/appState";
import { IOSCallAudio } from "#shared/native/iosCalls";
import { isIOS } from "#shared/native/platform";
import { systemCalls } from "#shared/native/systemCalls";
import { hangup } from "../service";
import { useCallStore } from "../store";

const hasCall = () => !!useCallStore().activeCall || !!useCallStore().matrixCall;

async function freeSound(): Promise<void> {
  if (hasCall()) return;
  const { mode } = await systemCalls.getAudioStatus();
  if (mode !== "MODE_IN_COMMUNICATION" || hasCall()) return;
  console.warn("[audio-watchdog] App resumed but mode=IN_COMM with no active call → forceStopAudio");
  await systemCalls.forceStopAudio();
}

/** For as long as the page lives. */
export async function setupAudioWatchdog(): Promise<void> {
  onAppState((isActive) => {
    if (isActive) freeSound().catch((error: unknown) => console.warn("[audio-watchdog]", error));
  });
  if (isIOS)
    await IOSCallAudio.addListener("audioInterruptionBegan", () => {
      if (!hasCall()) return;
      console.warn("[audio-watchdog] AVAudioSession interruption began → hanging up active call");
      hangup();
    });
}
