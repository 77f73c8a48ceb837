import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { h } from "vue";
import { ROOM } from "#entities/chat/db/testSetup";
import type { ChatStore } from "#entities/chat/store/index";
import { ForwardPicker } from "../forward/index";
import { openConversation, roomOf, rowWith } from "../testConversation";
import { SelectionBar } from "./index";

let chat: ChatStore;
let end: () => Promise<void>;
const theirs = rowWith("boats");
const own = rowWith("Booked");
const button = (name: string) => page.getByRole("button", { name, exact: true });

beforeEach(async () => {
  ({ chat, end } = await openConversation(({ selectionMode }) => [
    selectionMode ? h(SelectionBar) : null,
    h(ForwardPicker),
  ]));
  chat.addRoom(roomOf("!boats", "Boat club"));
  await own.click({ button: "right" });
  await page.getByRole("menuitem", { name: "Select" }).click();
});
afterEach(() => end());

test("selected messages are copied in the order of the conversation", async () => {
  const copied = vi.spyOn(navigator.clipboard, "writeText").mockRejectedValueOnce(new Error("refused"));
  const fallback = vi.spyOn(document, "execCommand").mockReturnValueOnce(false);
  await expect.element(own.getByRole("checkbox")).toBeChecked();
  await theirs.click();
  await expect.element(page.getByText("Selected: 2")).toBeVisible();

  await button("Copy").click();
  await expect.element(page.getByText("Couldn't copy")).toBeVisible();
  await expect.element(page.getByText("Selected: 2")).toBeVisible();
  copied.mockResolvedValue();
  await button("Copy").click();
  await expect.element(page.getByText("Selected: 2")).not.toBeInTheDocument();
  expect(copied).toHaveBeenLastCalledWith("Who takes care of the boats?\nBooked! @Anna has the key");
  fallback.mockRestore();
});

test("deleting others' messages for everyone needs the right to do so", async () => {
  await button("Delete").click();
  await expect.element(page.getByRole("dialog")).toHaveTextContent("Booked! @Anna has the key");
  await expect.element(button("Delete for everyone")).toBeVisible();
  await button("Cancel").last().click();

  await theirs.click({ button: "right" });
  await page.getByRole("menuitem", { name: "Select" }).click();
  await own.getByRole("checkbox").click();
  await button("Delete").click();
  await expect.element(page.getByRole("dialog", { name: "Delete 2 selected messages?" })).toBeVisible();
  await expect.element(button("Delete for everyone")).not.toBeInTheDocument();
  await button("Delete for me").click();
  await expect.poll(() => chat.timeline.messages.every(({ deleted }) => deleted)).toBe(true);
  expect(chat.selectionMode).toBe(false);
});

test("forwarding to the open room ends the selection and shows the composer", async () => {
  await button("Forward").click();
  await page.getByRole("dialog").getByRole("button", { name: "Lake house" }).click();
  expect(chat.selectionMode).toBe(false);
  expect(chat.forwarding?.messages).toHaveLength(1);
});

test("a forward waits in the composer of the chosen room, also after another room was opened", async () => {
  await theirs.click();
  await button("Forward").click();
  await expect.element(page.getByPlaceholder("Search chats...")).toHaveFocus();
  await userEvent.keyboard("{Escape}");
  expect(chat.pendingForwarding).toBeNull();

  await button("Forward").click();
  await page.getByRole("tab", { name: "Personal" }).click();
  await expect.element(page.getByText("No chats found")).toBeVisible();
  await page.getByRole("tab", { name: "Groups" }).click();
  await userEvent.fill(page.getByPlaceholder("Search chats..."), "boat ");
  await expect.element(page.getByRole("button", { name: "Lake house" })).not.toBeInTheDocument();
  await page.getByRole("button", { name: "Boat club" }).click();

  const forwarded = () => chat.forwarding?.messages.map(({ id }) => id);
  expect(chat.activeRoomId).toBe("!boats");
  expect(chat.selectionMode).toBe(false);
  expect(forwarded()).toEqual(["$theirs", "$own"]);
  chat.setActiveRoom(ROOM);
  expect(forwarded()).toBeUndefined();
  chat.setActiveRoom("!boats");
  expect(forwarded()).toHaveLength(2);
});
