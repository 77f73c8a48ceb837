import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { cdp, page, userEvent, type Locator } from "vitest/browser";
import type { ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { openConversation, rowWith } from "../testConversation";

let chat: ChatStore;
let end: () => Promise<void>;
const theirs = rowWith("boats");
const own = rowWith("Booked");

beforeEach(async () => {
  ({ chat, end } = await openConversation());
  await expect.element(theirs).toBeVisible();
});
afterEach(async () => {
  vi.useRealTimers();
  await end();
});

const menuItem = (name: string) => page.getByRole("menuitem", { name });
const offered = () =>
  [...document.querySelectorAll("[role=menuitem]")].map((item) => item.textContent!.trim()).filter(Boolean);

const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));

async function touch(type: "Start" | "Move" | "End", x = 0, y = 0): Promise<void> {
  const touchPoints = type === "End" ? [] : [{ x, y }];
  await cdp().send("Input.dispatchTouchEvent", { type: `touch${type}`, touchPoints });
}

test("the context menu has the actions that the user's rights allow", async () => {
  await theirs.click({ button: "right" });
  await expect.poll(offered).toEqual(["Reply", "Copy", "Forward", "Select"]);
  await userEvent.keyboard("{Escape}");
  await expect.poll(offered).toEqual([]);

  Object.assign(chat, { roomRights: () => ({ canPin: true, canWrite: true }) });
  await own.click({ button: "right" });
  await expect.poll(offered).toEqual(["Reply", "Copy", "Forward", "Edit", "Select", "Pin", "Delete"]);
  await menuItem("Pin").click(); // the server can't be reached
  await expect.element(page.getByText("Couldn't change the pinned messages")).toBeVisible();

  Object.assign(chat, { roomRights: () => ({ canWrite: false }) });
  await own.click({ button: "right" });
  await expect.poll(offered).toEqual(["Copy", "Forward", "Select", "Delete"]);
});

test("'Copy' copies the selected text, or the whole message as shown", async () => {
  const copied = vi.spyOn(navigator.clipboard, "writeText").mockResolvedValue();
  const copy = async (row: Locator, position?: { x: number; y: number }) => {
    await row.click({ button: "right", position });
    await menuItem("Copy").click();
    await expect.element(menuItem("Copy")).not.toBeInTheDocument();
    return copied.mock.lastCall?.[0];
  };
  expect(await copy(own)).toBe("Booked! @Anna has the key");
  await expect.element(page.getByText("Copied to clipboard")).toBeVisible();

  const row = theirs.element();
  const words = document.createTreeWalker(row, NodeFilter.SHOW_TEXT);
  while (!words.nextNode()!.textContent!.includes("boats"));
  const start = words.currentNode.textContent!.indexOf("boats");
  getSelection()!.setBaseAndExtent(words.currentNode, start, words.currentNode, start + 5);
  const [selected, all] = [getSelection()!.getRangeAt(0).getBoundingClientRect(), row.getBoundingClientRect()];
  expect(await copy(theirs, { x: selected.x - all.x + 5, y: selected.y - all.y + 5 })).toBe("boats");
  expect(await copy(own)).toContain("Booked!");

  copied.mockRejectedValue(new Error("refused"));
  vi.spyOn(document, "execCommand").mockReturnValue(false);
  await copy(own);
  await expect.element(page.getByText("Couldn't copy")).toBeVisible();
});

test("Tab reaches one message, arrow keys move between messages, and the menu key opens the menu", async () => {
  await page.getByRole("button", { name: "Before" }).click();
  await userEvent.keyboard("{Tab}");
  expect(document.activeElement).toBe(own.element());
  await userEvent.keyboard("{ArrowUp}");
  expect(document.activeElement).toBe(theirs.element());
  await userEvent.keyboard("{End}");
  expect(document.activeElement).toBe(own.element());
  await userEvent.keyboard("{PageUp}");
  expect(document.activeElement).toBe(theirs.element());
  await userEvent.keyboard("{Enter}");
  await expect.element(menuItem("Copy")).toBeVisible();
  await userEvent.keyboard("{Escape}");
  await expect.element(menuItem("Copy")).not.toBeInTheDocument();
  await userEvent.keyboard("{Shift>}{F10}{/Shift}");
  await expect.element(page.getByRole("menuitemcheckbox", { name: "👍" })).toHaveFocus();
  await userEvent.keyboard("{ArrowRight}{ArrowDown}");
  await expect.element(menuItem("Reply")).toHaveFocus();
  await userEvent.keyboard("{ArrowUp}{ArrowRight}{Enter}");
  expect(document.activeElement).toBe(theirs.element());
  await expect.poll(() => Object.keys(chat.timeline.messages[0].reactions ?? {})).toEqual(["❤️"]);
});

test("a long touch opens the menu without choosing an entry on release, and a long mouse press does not", async () => {
  await page.viewport(390, 800);
  const { x, y } = theirs.element().getBoundingClientRect();
  const mouse = { x: x + 20, y: y + 10, button: "left", clickCount: 1 } as const;
  await cdp().send("Input.dispatchMouseEvent", { type: "mousePressed", ...mouse });
  await wait(700);
  await cdp().send("Input.dispatchMouseEvent", { type: "mouseReleased", ...mouse });
  expect(offered()).toEqual([]);

  await touch("Start", x + 20, y + 10);
  await expect.element(menuItem("Reply")).toBeVisible();
  await touch("End");
  await wait(300);
  await expect.element(menuItem("Reply")).toBeVisible();

  const sheet = page.getByRole("menu").element().getBoundingClientRect();
  const drag = async (distance: number) => {
    await touch("Start", 200, sheet.y + 10);
    await touch("Move", 200, sheet.y + 10 + distance / 2);
    await touch("Move", 200, sheet.y + 10 + distance);
    await touch("End");
  };
  await drag(sheet.height * 0.2);
  await wait(300);
  await expect.element(menuItem("Reply")).toBeVisible();
  await drag(sheet.height * 0.4);
  await expect.element(menuItem("Reply")).not.toBeInTheDocument();
});

test("swiping left replies to any message, swiping right only to those of others", async () => {
  await page.viewport(390, 800);
  vi.useFakeTimers({ toFake: ["setTimeout"] }); // so that a slow swipe is not a long press
  const swipe = async (row: Locator, distance: number, steep = 0) => {
    chat.endTask("reply");
    const { x, y } = row.element().getBoundingClientRect();
    await touch("Start", x + 150, y + 10);
    for (const part of [0.25, 0.5, 0.75, 1]) await touch("Move", x + 150 + distance * part, y + 10 + steep * part);
    await touch("End");
    return (chat.replyingTo as DisplayMessage | null)?.id;
  };
  expect(await swipe(own, -80)).toBe("$own");
  expect(await swipe(own, 80)).toBeUndefined();
  expect(await swipe(theirs, 80)).toBe("$theirs");
  expect(await swipe(theirs, -50)).toBeUndefined();
  expect(await swipe(theirs, -80, 100)).toBeUndefined();
});
