import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { h } from "vue";
import { incoming, ME, PEER, ROOM } from "#entities/chat/db/testSetup";
import type { ChatStore } from "#entities/chat/store/index";
import { openConversation, roomOf } from "#features/messages/testConversation";
import { hexEncodeName } from "#entities/platform/hexName";
import { ChatSearch } from "./index";

const go = vi.fn();
const onClose = vi.fn();
const field = page.getByRole("combobox");
const counter = page.getByRole("search").getByRole("status");
const hits = () =>
  page
    .getByRole("option")
    .elements()
    .map((option) => option.querySelector(".said")!.textContent);

let chat: ChatStore;
let end: () => Promise<void>;
const write = (eventId: string, content: string, senderId = PEER) =>
  chat.chatDbKitRef!.eventWriter.writeMessage(incoming({ eventId, content, senderId }));

beforeEach(async () => {
  go.mockReset();
  ({ chat, end } = await openConversation((store) =>
    store.activeRoomId ? h(ChatSearch, { roomId: ROOM, onGo: go, onClose }) : null,
  ));
  vi.spyOn(chat.service, "fetchHistory").mockRejectedValueOnce(new Error("offline"));
});
afterEach(() => end());

test("the current result stays the same when more messages are found", async () => {
  await write("$pier", "The north pier has boats");
  await userEvent.fill(field, " BOATS");
  await expect.poll(hits).toEqual(["The north pier has boats", "Who takes care of the boats?"]);
  expect(go).toHaveBeenCalledExactlyOnceWith("srv_$pier");
  await userEvent.keyboard("{ArrowDown}{Enter}");
  expect(go).toHaveBeenLastCalledWith("srv_$theirs");
  await expect.element(page.getByRole("listbox")).not.toBeInTheDocument();

  await write("$sold", "Boats are sold out");
  await expect.element(counter).toHaveTextContent(/^1 of 3$/);
  const older = {
    event_id: "$old",
    type: "m.room.message",
    sender: `@${hexEncodeName(PEER)}:test`,
    origin_server_ts: 5,
  };
  const events = [{ ...older, content: { msgtype: "m.text", body: "Any boats?" } }];
  const rest = Promise.withResolvers<never>();
  vi.mocked(chat.service.fetchHistory)
    .mockResolvedValueOnce({ events, end: "more" } as never)
    .mockReturnValueOnce(rest.promise);
  await page.getByRole("button", { name: "Retry" }).click();
  await expect.element(counter).toHaveTextContent(/^2 of 4 back to Jan 1, 1970 ...$/);
  rest.resolve({ events: [], end: undefined } as never);
  await expect.element(counter).toHaveTextContent(/^2 of 4$/);
  expect(go).toHaveBeenCalledTimes(2);

  await page.getByRole("button", { name: "Older match" }).click();
  expect(go).toHaveBeenLastCalledWith("srv_$old");
  await page.getByRole("button", { name: "Older match" }).click();
  expect(go).toHaveBeenLastCalledWith("srv_$sold");
});

test("search can be limited to one sender, with and without a text", async () => {
  chat.addRoom({ ...roomOf(ROOM, "Lake house"), members: [ME, PEER] });
  await page.getByRole("button", { name: "Filter by person" }).click();
  await page.getByRole("group", { name: "Members" }).getByRole("button", { name: ME }).click();
  await expect.poll(hits).toEqual(["Booked! @Anna has the key"]);
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard("boats");
  await expect.element(counter).toHaveTextContent(/^0$/);
  await userEvent.clear(field);
  await userEvent.keyboard("{Backspace}");
  await expect.element(counter).not.toBeInTheDocument();
});
