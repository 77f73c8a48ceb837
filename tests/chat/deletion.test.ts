/** Deleted messages and chats leave no data on any device. */
import { setTimeout as sleep } from "node:timers/promises";
import { beforeEach, expect, test } from "vitest";
import { startDevnet, type Devnet } from "../../devnet/main";
import { useChromium } from "../chromium";
import { act, directRoom, messageOf, newPerson, openChat, signIn, waitFor, type Person } from "./person";
import { readStorage } from "./storage";

useChromium();

let net: Devnet;
beforeEach(async () => {
  net = await startDevnet();
  return net.close;
});

const left = async ({ page }: Person, traces: string[]) => {
  const kept = await readStorage(page);
  return traces.filter((trace) => kept.includes(trace));
};

/** Sends a text and a file, and waits until both users have them on their devices. */
async function write(anna: Person, boris: Person, roomId: string, bird: string): Promise<string[]> {
  await act(anna, "sendText", roomId, `${bird} words`);
  await act(anna, "sendFile", roomId, `${bird}.txt`, `${bird} feathers`);
  await messageOf(boris, roomId, `${bird} words`);
  await act(boris, "readFile", await messageOf(boris, roomId, `${bird}.txt`));
  const traces = [`${bird} words`, `${bird}.txt`, `${bird} feathers`];
  for (const person of [anna, boris]) {
    await waitFor(async () => expect(await left(person, traces)).toEqual(traces));
    await person.page.evaluate(() => engine.chat.service.client!.store.save(true)); // as every few minutes
  }
  return traces;
}

test("deleting a message, clearing a history and deleting a chat remove the data from the right devices", async () => {
  const [anna, boris] = [await newPerson(net, "Anna"), await newPerson(net, "Boris")];
  const roomId = await directRoom(anna, boris);
  await directRoom(boris, anna);
  const expectGone = async (traces: string[], ...people: Person[]) => {
    for (const person of people)
      await waitFor(async () => expect(await left(person, traces), `at ${person.name}'s`).toEqual([]));
  };

  const heron = await write(anna, boris, roomId, "Heron");
  for (const text of heron.slice(0, 2)) await act(anna, "remove", roomId, text);
  await expectGone(heron, anna, boris);

  const stork = await write(anna, boris, roomId, "Stork");
  await anna.page.evaluate((id) => engine.chat.clearHistory(id), roomId);
  await expectGone(stork, anna);

  // else, on a busy machine, the server could handle the leave before the deletion, and the phone would keep the messages
  await anna.profile.route("**/leave", (route) => sleep(1000).then(() => route.continue()));
  const phone = { ...anna, ...(await signIn(net, anna.secret)) };
  const crane = await write(anna, boris, roomId, "Crane");
  await messageOf(phone, roomId, "Crane words");
  await act(anna, "keepDraft", roomId, "Crane egg");
  await anna.page.evaluate((id) => engine.chat.removeRoom(id), roomId);
  await expectGone([...crane, "Crane egg"], anna, phone);
  await boris.page.evaluate((id) => engine.chat.leaveGroup(id), roomId);
  await expectGone([crane[2]], boris); // the texts stay, since the user may return to the room

  const groupId = await act(anna, "createGroup", "Birds", [boris.address]);
  await act(boris, "join", groupId);
  const wren = await write(anna, boris, groupId, "Wren");
  await messageOf(phone, groupId, "Wren words");
  await phone.page.close();
  await anna.page.evaluate((id) => engine.chat.deleteChat(id), groupId);
  phone.page = await openChat(phone.profile);
  await expectGone(wren, anna, phone);
});
