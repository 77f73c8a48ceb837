import { createPinia, getActivePinia } from "pinia";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { createApp, h, type App } from "vue";
import { useUserStore } from "#entities/platform/profiles/index";
import { leaveChat, useChatStore } from "#entities/chat/store/index";
import { hexEncodeName } from "#entities/platform/hexName";
import DeleteGroupDialog from "./DeleteGroupDialog.vue";
import MemberList from "./MemberList.vue";

const addressOf = (n: number) => `P${String(n).replaceAll("0", "z").padStart(33, "a")}`;
const ROOM = "!group:localhost";
const COUNT = 10_000;

let app: App;
let chat: ReturnType<typeof useChatStore>;

beforeEach(async () => {
  await page.viewport(390, 600);
  document.body.innerHTML = `<main style="height: 600px; overflow: auto"><div style="height: 700px"></div><div></div></main>`;
  app = createApp(() => h(MemberList, { roomId: ROOM }));
  app.use(createPinia());
  chat = app.runWithContext(useChatStore);
  const people = Array.from({ length: COUNT }, (_, n) => ({ address: addressOf(n), name: `Person ${n}` }));
  const profile = { image: "", about: "", site: "", language: "" };
  app.runWithContext(useUserStore).setUsers(people.map((person) => ({ ...person, ...profile })));
  const members = people.map(({ address }) => hexEncodeName(address).toLowerCase());
  await chat.addRoom({
    id: ROOM,
    name: "All",
    isGroup: true,
    members,
    membership: "join",
    unreadCount: 0,
    updatedAt: 1,
  });
});
afterEach(() => {
  app.unmount();
  app.runWithContext(leaveChat);
});

test("of ten thousand members, only those near the viewport are rendered, and removing one needs a confirmation", async () => {
  const may = (address: string) => address !== addressOf(0);
  const rights = { ...chat.roomRights(ROOM), isAdministrator: true, canRemove: may, levelOf: () => 0 };
  Object.assign(chat, { roomRights: () => rights });
  const kick = vi.spyOn(chat, "kickMember").mockResolvedValue(true);
  app.mount("main > :last-child");
  const column = document.querySelector("main")!;
  const rows = () => document.querySelectorAll("[role=listitem]").length;
  await expect.poll(() => column.scrollHeight).toBeGreaterThan(COUNT * 44);
  column.scrollTop = 700 + 5000 * 44;
  const person = page.getByRole("button", { name: "Person 5005", exact: true });
  await expect.element(person).toBeInViewport();
  expect(rows()).toBeLessThan((2 * 600) / 44 + 1);

  await person.click();
  await page.getByRole("menuitem", { name: "Remove from group" }).click();
  await expect.element(page.getByRole("dialog", { name: "Remove Person 5005 from the group?" })).toBeVisible();
  expect(kick).not.toHaveBeenCalled();
  await page.getByRole("dialog").getByRole("button", { name: "Remove" }).click();
  expect(kick).toHaveBeenCalledExactlyOnceWith(ROOM, addressOf(5005));
});

test("Tab reaches the list, arrow keys move between members, and the next Tab reaches the member's edit button", async () => {
  app.mount("main > :last-child");
  const column = document.querySelector("main")!;
  await expect.poll(() => column.scrollHeight).toBeGreaterThan(COUNT * 44);
  column.scrollTop = 700;
  const person = page.getByRole("listitem", { name: "Person 2", exact: true });
  await expect.element(person).toBeInViewport();
  await userEvent.keyboard("{Tab}{ArrowDown}{ArrowDown}");
  await expect.element(person).toHaveFocus();
  await userEvent.keyboard("{Tab}");
  await expect.element(page.getByRole("button", { name: "Add name: Person 2" })).toHaveFocus();
  await userEvent.keyboard("{Tab}");
  expect(document.querySelector("[role=list]:focus-within")).toBeNull();
});

test("the browser warns before closing the page while a group is being deleted, even if the dialog is gone", async () => {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  vi.spyOn(chat, "removeRoom").mockReturnValue(promise);
  const dialog = createApp(() => h(DeleteGroupDialog, { show: true, roomId: ROOM, name: "All" }));
  dialog.use(getActivePinia()!).mount("main > :last-child");
  const mayUnload = () => dispatchEvent(new Event("beforeunload", { cancelable: true }));
  expect(mayUnload()).toBe(true);
  await page.getByRole("button", { name: "Delete" }).click();
  dialog.unmount();
  expect(mayUnload()).toBe(false);
  resolve(true);
  await expect.poll(mayUnload).toBe(true);
});
