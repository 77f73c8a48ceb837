import { expect, it } from "vitest";
import type { MatrixClientService } from "#entities/chat/matrix/index";
import { onChatStart, runChatHooks } from "./hooks";

it("calls a hook that is registered late if the chat is connected, but not if it has ended", async () => {
  const calls: string[] = [];
  const follow = (name: string) =>
    onChatStart({
      ready: (service) => void calls.push(`${name}: ${String(service)}`),
      stop: () => void calls.push(`${name}: end`),
    });
  follow("early");
  await runChatHooks("ready", "first" as unknown as MatrixClientService);
  follow("late")();
  await runChatHooks("stop");
  follow("next");
  await runChatHooks("ready", "second" as unknown as MatrixClientService);
  expect(calls).toEqual(["early: first", "late: first", "early: end", "early: second", "next: second"]);
});

it("passes a call that came before any hook to the first hook only", async () => {
  const received: unknown[] = [];
  const follow = () => onChatStart({ incomingCall: (call) => void received.push(call) });
  const call = (id: string) => runChatHooks("incomingCall", id as never);
  await call("of the previous account");
  await runChatHooks("stop");
  await call("early");
  follow();
  follow()();
  await call("later");
  expect(received).toEqual(["early", "later"]);
});
