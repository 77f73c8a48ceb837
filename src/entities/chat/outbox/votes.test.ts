import { server, until } from "#entities/chat/matrix/testServer";
import { receivedEvents, db, isIdle, messages, outbox, roomId, sendText } from "./testOutbox";
import { expect, it, vi } from "vitest";

const { applyVoteToPollInfo, EventWriter, RoomRepository } = await import("#entities/chat/db/index");
const { submitPollEnd, submitVote } = await import("./index");

it("shows votes and the end of a poll at once, and undoes them if they are refused", async () => {
  const options = ["Yes", "No", "Later"];
  const pollInfo = { question: "Now?", options: options.map((text, i) => ({ id: `opt-${i}`, text })), votes: {} };
  const poll = { roomId, senderId: db.address, content: "Now?", type: "poll", pollInfo } as const;
  const { clientId: id } = await outbox.submit(poll, "send_poll", { question: "Now?", options });
  await until(isIdle);
  const shown = async () => (await messages.getById(id))!.pollInfo!;

  const writer = new EventWriter(db, messages, new RoomRepository(db));
  const { eventId } = (await messages.getById(id))!;
  const receiveVote = (optionId: string, votedAt: number) =>
    writer.writeVote({ roomId, pollEventId: eventId!, voter: db.address, optionId, isMine: true, votedAt });

  await submitVote(outbox, id, "opt-1");
  await until(isIdle);
  const votedAt = Date.now();
  await submitVote(outbox, id, "opt-0");
  await until(isIdle);
  await receiveVote("opt-1", votedAt);
  expect((await shown()).myVote).toBe("opt-0");
  outbox.setOnline(false);
  await submitVote(outbox, id, "opt-1");
  await submitVote(outbox, id, "opt-2");
  await submitPollEnd(outbox, id);
  await receiveVote("opt-0", Date.now());
  expect(await shown()).toMatchObject({ votes: { "opt-2": [db.address] }, myVote: "opt-2", ended: true });
  server.controls.fail("/send/org.matrix.msc3381.poll", 403, "M_FORBIDDEN", 2);
  outbox.setOnline(true);
  await until(isIdle);
  const { votes, myVote, ended } = await shown();
  expect({ votes, myVote, ended }).toEqual({ votes: { "opt-0": [db.address] }, myVote: "opt-0", ended: undefined });
  const answers = () =>
    receivedEvents.flatMap((event) => event.getContent()["org.matrix.msc3381.poll.response"]?.answers ?? []);
  await until(() => answers().length > 1);
  expect(answers()).toEqual(["opt-1", "opt-0"]);
});

it("a vote made while the clock was ahead does not hide a later one from another device", async () => {
  const pollInfo = { question: "Now?", options: ["Yes", "No"].map((text, i) => ({ id: `opt-${i}`, text })), votes: {} };
  const id = await sendText("Now?");
  await messages.updatePollInfo(id, pollInfo);
  outbox.setOnline(false);
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 86_400_000);
  await submitVote(outbox, id, "opt-0");
  clock.mockRestore();
  const shown = (await messages.getById(id))!.pollInfo!;
  const later = { voter: db.address, optionId: "opt-1", isMine: true, votedAt: Date.now() };
  expect(applyVoteToPollInfo(shown, later).myVote).toBe("opt-1");
});
