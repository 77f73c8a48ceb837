/** Ends the phone's call audio mode if it outlasts the call, and the call if the system interrupts its audio. */
import { onAppState } from "#shared/native/appState";
import { IOSCallAudio } from "#shared/native/iosCalls";
import { isIOS } from "#shared/native/platform";
import { systemCalls } from "#shared/native/systemCalls";
import { hangup } from "../service";
import { useCallStore } from "../store";

const hasCall = () => !!useCallStore().activeCall || !!useCallStore().matrixCall;

async function releaseAudio(): Promise<void> {
  if (hasCall()) return;
  const { mode } = await systemCalls.getAudioStatus();
  if (mode !== "MODE_IN_COMMUNICATION" || hasCall()) return;
  console.warn("[audio-watchdog] App resumed but mode=IN_COMM with no active call → forceStopAudio");
  await systemCalls.forceStopAudio();
}

export async function setupAudioWatchdog(): Promise<void> {
  onAppState((isActive) => {
    if (isActive) releaseAudio().catch((error: unknown) => console.warn("[audio-watchdog]", error));
  });
  if (isIOS)
    await IOSCallAudio.addListener("audioInterruptionBegan", () => {
      if (!hasCall()) return;
      console.warn("[audio-watchdog] AVAudioSession interruption began → hanging up active call");
      hangup();
    });
}
