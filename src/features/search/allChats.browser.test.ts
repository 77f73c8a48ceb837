import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import { h, nextTick, ref } from "vue";
import { incoming } from "#entities/chat/db/testSetup";
import type { ChatStore } from "#entities/chat/store/index";
import { useUserStore } from "#entities/platform/profiles/index";
import { openConversation, roomOf } from "#features/messages/testConversation";
import { handleResultKeys } from "#features/rooms/index";
import { hexEncodeName } from "#entities/platform/hexName";
import SearchField from "#shared/ui/SearchField.vue";
import { ContactSearch } from "./index";
import QuickSearchModal from "./QuickSearchModal.vue";

const CLUB = "!boats";
const onClose = vi.fn();
const query = ref("");
let chat: ChatStore;
let end: () => Promise<void>;

async function open(draw: () => ReturnType<typeof h>): Promise<void> {
  ({ chat, end } = await openConversation(draw));
  chat.addRoom({ ...roomOf(CLUB, "Boat club"), updatedAt: 5 });
  for (let n = 0; n < 12; n++) chat.addRoom({ ...roomOf(`!${n}`, `Room ${n}`), updatedAt: 20 + n });
}
beforeEach(() => void onClose.mockReset());
afterEach(() => end());

test("search finds messages of all conversations, and opens the conversation at the message", async () => {
  await open(() => h(ContactSearch, { query: query.value, withMessages: true }));
  const content = `${"A long story about something else. ".repeat(3)}Then the boathouse burnt down.`;
  await chat.chatDbKitRef!.eventWriter.writeMessage(incoming({ roomId: CLUB, eventId: "$fire", content }));
  query.value = "B";
  await expect.element(page.getByRole("list", { name: "Chats" })).toHaveTextContent("Boat club");
  query.value = "BOATHOUSE ";
  const found = page.getByRole("list", { name: "Messages" }).getByRole("button");
  await expect.element(found).toHaveTextContent(/Boat club.*…Then the boathouse/);
  await found.click();
  expect([chat.activeRoomId, chat.wantedMessage]).toEqual([
    CLUB,
    { roomId: CLUB, id: "$fire", foundText: "BOATHOUSE" },
  ]);
});

test("in the search field, Enter opens the first result, and arrow keys move to the others", async () => {
  query.value = "";
  const draw = () => [
    h(SearchField, { label: "Search", modelValue: query.value, "onUpdate:modelValue": (text) => (query.value = text) }),
    h(ContactSearch, { query: query.value }),
  ];
  await open(() => h("div", { onKeydown: handleResultKeys }, draw()));
  await expect.poll(() => chat.sortedRooms.some(({ id }) => id === CLUB)).toBe(true);
  await page.getByRole("searchbox").click();
  const shown: string[] = []; // results for each letter, before the search at the server
  document.addEventListener("input", () => nextTick(() => shown.push(document.querySelector("main")!.innerText)));
  await userEvent.keyboard("zz");
  expect(shown).toEqual([expect.stringContaining("Searching..."), expect.stringContaining("Searching...")]);
  await userEvent.keyboard("{Backspace}{Backspace}club{Enter}");
  expect(chat.activeRoomId).toBe(CLUB);
  await userEvent.clear(page.getByRole("searchbox"));
  await cdp().send("Input.imeSetComposition", { text: "room", selectionStart: 4, selectionEnd: 4 }); // phones compose words while typing
  await expect.element(page.getByRole("list", { name: "Chats" })).toHaveTextContent("Room");
  await cdp().send("Input.insertText", { text: "room" });
  await userEvent.keyboard("{ArrowDown}{ArrowDown}{ArrowDown}{ArrowUp}");
  await expect.element(page.getByRole("list", { name: "Chats" }).getByRole("button").nth(1)).toHaveFocus();
  await userEvent.keyboard("{ArrowUp}{ArrowUp}");
  await expect.element(page.getByRole("searchbox")).toHaveFocus();
});

test("a new chat with a listed person does not move the results", async () => {
  const clara = `PCLara${"c".repeat(28)}`;
  query.value = "";
  await open(() => h(ContactSearch, { query: query.value }));
  const person = { address: clara, name: "Clara", image: "" };
  await chat.chatDbKitRef!.searchCache.put("cla", [person]);
  useUserStore().setUser(clara, { ...person, about: "", site: "", language: "" });
  query.value = "cla";
  await expect.element(page.getByRole("list", { name: "Users" })).toHaveTextContent("Clara");
  chat.addRoom({ ...roomOf("!clara", "Clara", false), members: [hexEncodeName(clara)], updatedAt: 100 });
  chat.addRoom({ ...roomOf("!class", "Class of 99"), updatedAt: 50 });
  const chats = page.getByRole("list", { name: "Chats" }).getByRole("button");
  await expect.element(chats).toHaveTextContent("Class of 99");
  query.value = "clar";
  await expect.element(chats).toHaveTextContent("Clara");
});

test("the chat with a person comes before a group with them", async () => {
  const boris = { address: `PBoris${"b".repeat(28)}`, name: "Boris", image: "", about: "", site: "", language: "" };
  query.value = "boris";
  await open(() => h(ContactSearch, { query: query.value }));
  useUserStore().setUser(boris.address, boris);
  const members = [hexEncodeName(boris.address)];
  chat.addRoom({ ...roomOf("!work", "Work"), members, updatedAt: 200 });
  chat.addRoom({ ...roomOf("!boris", "Boris", false), members, updatedAt: 100 });
  const chats = page.getByRole("list", { name: "Chats" }).getByRole("button");
  await expect.poll(() => chats.elements().length).toBe(2);
  query.value = "bori";
  await expect.poll(() => chats.elements()[0].textContent).toContain("Boris");
});

test("names that are loaded later don't move earlier results", async () => {
  const zoe = `PZoe${"z".repeat(30)}`;
  query.value = "room 1";
  await open(() => h(ContactSearch, { query: query.value }));
  const found = () => {
    const rows = page.getByRole("list", { name: "Chats" }).getByRole("button").elements();
    return rows.map((row) => /Room [\dx]+/.exec(row.textContent)?.[0]);
  };
  chat.addRoom({ ...roomOf("!1", "Room 1"), members: [hexEncodeName(zoe)], updatedAt: 21 });
  await expect.poll(found).toEqual(["Room 1", "Room 11", "Room 10"]);
  useUserStore().setUser(zoe, { address: zoe, name: "Zoe Room 1", image: "", about: "", site: "", language: "" });
  chat.addRoom({ ...roomOf("!1x", "Room 1x"), updatedAt: 100 });
  await expect.poll(found).toEqual(["Room 1", "Room 11", "Room 10", "Room 1x"]);
});

test("quick search opens a conversation with arrow keys and Enter", async () => {
  await open(() => h(QuickSearchModal, { onClose }));
  const options = page.getByRole("option");
  await expect.poll(() => options.elements().length).toBe(8);
  await userEvent.keyboard("{ArrowUp}{ArrowUp}");
  const chosen = page.getByRole("option", { selected: true });
  await expect.element(chosen).toHaveTextContent("Room 6");
  chat.addRoom({ ...roomOf("!news", "News"), updatedAt: Date.now() + 60_000 });
  await expect.element(options.first()).toHaveTextContent("News");
  await expect.element(chosen).toHaveTextContent("Room 6");
  await userEvent.keyboard("zz{Enter}");
  await expect.element(page.getByText("No chats found")).toBeVisible();
  expect(onClose).not.toHaveBeenCalled();
  await userEvent.keyboard("{Backspace}{Backspace}CLUB");
  await expect.element(options).toHaveAttribute("aria-selected", "true");
  await userEvent.keyboard("{Enter}");
  expect(chat.activeRoomId).toBe(CLUB);
  expect(onClose).toHaveBeenCalledOnce();
});
