/**
 * Applies what the user chooses on the phone's call screen. A push notification can open that screen before the page is
 * connected, or even loaded: the choice waits until the page receives the call.
 */
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { Timers } from "#shared/lib/async/timers";
import { type ScreenChoice, systemCalls } from "#shared/native/systemCalls";
import { callEvents } from "../callEvents";
import { answerCall, hangup, rejectCall } from "../service";
import { useCallStore } from "../store";
import { isCallOver } from "./ringing";

type Choice = "answer" | "reject";

/** After this time the caller has given up. */
const CHOICE_TIMEOUT_MS = 60_000;
const REPLAY_DELAY_MS = 2000;

/** One call may have been declined shortly before another was accepted. */
const pending = new Map<Choice, ScreenChoice>();
const timers = new Timers();

const isSameCall = (one: ScreenChoice, other: ScreenChoice) =>
  one.callId && other.callId ? one.callId === other.callId : !!one.roomId && one.roomId === other.roomId;

const choiceFor = (call: ScreenChoice) => [...pending].find(([, waiting]) => isSameCall(waiting, call))?.[0];

/** Returns the choice once: the next call has to ring. */
export function takeChoice(call: ScreenChoice): Choice | undefined {
  const choice = choiceFor(call);
  if (choice) forget(choice);
  return choice;
}

function forget(choice: Choice): void {
  pending.delete(choice);
  timers.clear(choice);
  if (choice === "answer") timers.clear("replay");
}

function expire(choice: Choice, { callId }: ScreenChoice): void {
  forget(choice);
  if (choice === "reject" || !callId) return;
  console.warn("[NativeCallBridge] The accepted call is over:", callId);
  systemCalls.reportCallEnded({ callId }).catch(() => {});
}

/** Whether the page has the call, even if it is still ringing. */
function isCurrentCall(call: ScreenChoice): boolean {
  const store = useCallStore();
  return store.isInCall && isSameCall(call, store.activeCall!);
}

/** A call that is still incoming after "answer" is declined: the user has refused a permission or the relay. */
export async function applyChoice(choice: Choice): Promise<void> {
  if (choice === "answer") await answerCall();
  if (useCallStore().activeCall?.status === "incoming") rejectCall();
}

function onChoice(choice: Choice, call: ScreenChoice): void {
  if (!call.callId && !call.roomId) return;
  if (isCurrentCall(call)) return void applyChoice(choice);
  takeChoice(call); // an earlier choice is replaced
  forget(choice);
  pending.set(choice, call);
  timers.start(choice, CHOICE_TIMEOUT_MS, () => expire(choice, call));
  if (choice === "reject") return;
  timers.start("replay", REPLAY_DELAY_MS, () => timers.repeat("replay", 1000, () => replayMissedInvite(call)));
}

/** The library ignores invitations that it loads from its stored history. This passes them to it again. */
function replayMissedInvite(call: ScreenChoice): void {
  const handler = getMatrixClientService().client?.callEventHandler;
  const events = callEvents(call);
  if (isCallOver(call)) return expire("answer", call);
  const hasInvite = events.some((event) => event.getType() === "m.call.invite");
  if (!handler || !hasInvite || handler.calls.has(call.callId!)) return;
  timers.clear("replay");
  handler.callEventBuffer.push(...events);
  (handler as unknown as { onSync(): void }).onSync(); // private in the library's types
}

export async function listenToScreenChoices(): Promise<void> {
  await systemCalls.addListener("callAnswered", (call) => onChoice("answer", call));
  await systemCalls.addListener("callDeclined", (call) => onChoice("reject", call));
  await systemCalls.addListener("callEnded", (call) => {
    if (isCurrentCall(call)) hangup();
    else if (choiceFor(call)) onChoice("reject", call); // accepted, and ended before the page received the call
  });
  onChoice("answer", await systemCalls.getPendingAnswer());
  onChoice("reject", await systemCalls.getPendingReject());
}
