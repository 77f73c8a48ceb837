/**
 * What the person does on the phone's call screen. A push can bring that up before the page is connected, or even runs: what was
 * chosen there waits until the call is announced.
 */
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { Timers } from "#shared/lib/async/timers";
import { type ScreenChoice, systemCalls } from "#shared/native/systemCalls";
import { callEvents } from "../callEvents";
import { answerCall, hangup, rejectCall } from "../service";
import { useCallStore } from "../store";
import { isSettled } from "./ringing";

type Choice = "answer" | "reject";

/** By then the caller has given up. */
const KEPT_MS = 60_000;
const FEED_AFTER_MS = 2000;

/** The last call of each kind: one may have been declined shortly before another was accepted. */
const pending = new Map<Choice, ScreenChoice>();
const timers = new Timers();

const isSame = (one: ScreenChoice, other: ScreenChoice) =>
  one.callId && other.callId ? one.callId === other.callId : !!one.roomId && one.roomId === other.roomId;

const choiceFor = (call: ScreenChoice) => [...pending].find(([, waiting]) => isSame(waiting, call))?.[0];

/** Only for that call, and once: the next one has to ring. */
export function takeChoice(call: ScreenChoice): Choice | undefined {
  const choice = choiceFor(call);
  if (choice) forget(choice);
  return choice;
}

function forget(choice: Choice): void {
  pending.delete(choice);
  timers.clear(choice);
  if (choice === "answer") timers.clear("feed");
}

function giveUp(choice: Choice, { callId }: ScreenChoice): void {
  forget(choice);
  if (choice === "reject" || !callId) return;
  console.warn("[NativeCallBridge] The accepted call is over:", callId);
  systemCalls.reportCallEnded({ callId }).catch(() => {});
}

function isRunning(call: ScreenChoice): boolean {
  const store = useCallStore();
  return store.isInCall && isSame(call, store.activeCall!);
}

/** Who accepts on the phone's screen and then doesn't go through with it has refused. */
export async function carryOut(choice: Choice): Promise<void> {
  if (choice === "answer") await answerCall();
  if (useCallStore().activeCall?.status === "incoming") rejectCall();
}

function choose(choice: Choice, call: ScreenChoice): void {
  if (!call.callId && !call.roomId) return;
  if (isRunning(call)) return void carryOut(choice);
  takeChoice(call); // they have changed their mind
  forget(choice);
  pending.set(choice, call);
  timers.start(choice, KEPT_MS, () => giveUp(choice, call));
  if (choice === "reject") return;
  timers.start("feed", FEED_AFTER_MS, () => timers.repeat("feed", 1000, () => feedMissedInvite(call)));
}

/** The library passes over invitations that it finds in its stored history. */
function feedMissedInvite(call: ScreenChoice): void {
  const handler = getMatrixClientService().client?.callEventHandler;
  const ofCall = callEvents(call);
  if (isSettled(call)) return giveUp("answer", call);
  const hasInvite = ofCall.some((event) => event.getType() === "m.call.invite");
  if (!handler || !hasInvite || handler.calls.has(call.callId!)) return;
  timers.clear("feed");
  handler.callEventBuffer.push(...ofCall);
  (handler as unknown as { onSync(): void }).onSync(); // private in the library's types
}

/** For as long as the page lives. */
export async function followScreenChoices(): Promise<void> {
  await systemCalls.addListener("callAnswered", (call) => choose("answer", call));
  await systemCalls.addListener("callDeclined", (call) => choose("reject", call));
  await systemCalls.addListener("callEnded", (call) => {
    if (isRunning(call)) hangup();
    else if (choiceFor(call)) choose("reject", call); // accepted, and given up before it was there
  });
  choose("answer", await systemCalls.getPendingAnswer());
  choose("reject", await systemCalls.getPendingReject());
}
