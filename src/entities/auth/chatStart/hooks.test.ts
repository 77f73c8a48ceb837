import { expect, it } from "vitest";
import type { MatrixClientService } from "#entities/chat/matrix/index";
import { onChatStart, runChatHooks } from "./hooks";

it("tells whoever comes late of the chat that is connected, and of none that has ended", async () => {
  const told: string[] = [];
  const follow = (name: string) =>
    onChatStart({
      ready: (service) => void told.push(`${name}: ${String(service)}`),
      stop: () => void told.push(`${name}: end`),
    });
  follow("early");
  await runChatHooks("ready", "first" as unknown as MatrixClientService);
  follow("late")();
  await runChatHooks("stop");
  follow("next");
  await runChatHooks("ready", "second" as unknown as MatrixClientService);
  expect(told).toEqual(["early: first", "late: first", "early: end", "early: second", "next: second"]);
});

it("lets a call ring that came before anybody could hear it, once", async () => {
  const rung: unknown[] = [];
  const follow = () => onChatStart({ incomingCall: (call) => void rung.push(call) });
  const call = (id: string) => runChatHooks("incomingCall", id as never);
  await call("of the account that is left");
  await runChatHooks("stop");
  await call("early");
  follow();
  follow()();
  await call("later");
  expect(rung).toEqual(["early", "later"]);
});
