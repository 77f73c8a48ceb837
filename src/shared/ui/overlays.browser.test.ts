import { createPinia } from "pinia";
import { afterEach, beforeEach, expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { createApp, defineComponent, h, nextTick, ref, type App, type Component } from "vue";
import { blockAccidentalClicks } from "#shared/lib/interaction/accidentalClicks";
import Avatar from "./Avatar.vue";
import BaseButton from "./BaseButton.vue";
import DialogContent from "./DialogContent.vue";
import LeaveButton from "./LeaveButton.vue";
import MenuItem from "./MenuItem.vue";
import Modal from "./Modal.vue";
import PopupMenu from "./PopupMenu.vue";

let app: App;
const mount = (component: Component) => {
  app = createApp(component);
  app.use(createPinia()).mount(document.querySelector("main")!);
};
beforeEach(() => document.body.replaceChildren(document.createElement("main")));
afterEach(() => app.unmount());

const focused = () => document.activeElement?.textContent;
const button = (name: string) => page.getByRole("button", { name });

/** A button that opens a menu; its second item opens a dialog, and a button in that one a further dialog. */
const Screen = defineComponent(() => {
  const opener = ref<HTMLElement | null>(null);
  const open = { menu: ref(false), first: ref(false), second: ref(false) };
  const set = (name: keyof typeof open, value: boolean) => () => (open[name].value = value);
  return () => [
    h("button", { ref: opener, onClick: set("menu", true) }, "Open"),
    h(
      PopupMenu,
      { open: open.menu.value, anchor: opener.value, label: "Menu", onClose: set("menu", false) },
      {
        default: () => [
          h(MenuItem, null, { default: () => "Nothing" }),
          h(MenuItem, { onClick: set("first", true) }, { default: () => "Ask" }),
        ],
      },
    ),
    h(
      Modal,
      { show: open.first.value, ariaLabel: "First", onClose: set("first", false) },
      { default: () => [h("button", { onClick: set("second", true) }, "More"), h("button", "Last")] },
    ),
    h(Modal, { show: open.second.value, ariaLabel: "Second", onClose: set("second", false) }, { default: () => "…" }),
  ];
});

test("menus and dialogs take the focus, close one by one from the newest, and give it back", async () => {
  mount(Screen);
  await button("Open").click();
  await expect.poll(focused).toBe("Nothing");
  await userEvent.keyboard("{ArrowUp}");
  expect(focused()).toBe("Ask");
  await userEvent.keyboard("{ArrowDown}{End}{Enter}");

  await expect.poll(focused).toBe("More");
  await userEvent.keyboard("{Shift>}{Tab}{/Shift}");
  expect(focused()).toBe("Last");
  await userEvent.keyboard("{Tab}");
  expect(focused()).toBe("More");

  await userEvent.keyboard("{Enter}");
  await expect.poll(() => document.activeElement?.getAttribute("aria-label")).toBe("Second");
  document.querySelector("main")!.style.height = "300vh";
  scrollTo(0, 200); // as a chat does when messages arrive
  await userEvent.keyboard("{Escape}");
  await expect.poll(focused).toBe("More");
  await userEvent.keyboard("{Escape}");
  await expect.poll(focused).toBe("Open");
  expect(scrollY).toBe(200);
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();

  await button("Open").click();
  await expect.poll(focused).toBe("Nothing");
  await userEvent.keyboard("{Escape}");
  await expect.poll(focused).toBe("Open");
});

test("a closed menu or dialog is hidden from screen readers while it fades out", async () => {
  mount(Screen);
  const faded = document.body.appendChild(document.createElement("style"));
  faded.textContent = "[class*=-leave-active] { transition: opacity 3600s !important }";
  await button("Open").click();
  await page.getByRole("menuitem", { name: "Ask" }).click();
  await expect.poll(focused).toBe("More");
  await userEvent.keyboard("{Escape}");
  for (const role of ["menuitem", "dialog"]) await expect.element(page.getByRole(role)).not.toBeInTheDocument();
  expect(document.querySelectorAll("[role=menu], [role=dialog]")).toHaveLength(2);
});

test("Tab stays in a dialog even if a second one has removed the button that opened it", async () => {
  const state = ref<"there" | "asking" | "gone">("there");
  const first = () => [
    state.value !== "gone" && h("button", { onClick: () => (state.value = "asking") }, "Remove"),
    h("button", "Rest"),
  ];
  const second = () => h("button", { onClick: () => (state.value = "gone") }, "Yes");
  mount({
    render: () => [
      h("button", "Behind"),
      h(Modal, { show: true, ariaLabel: "First" }, { default: first }),
      h(Modal, { show: state.value === "asking", ariaLabel: "Second" }, { default: second }),
    ],
  });
  await expect.poll(focused).toBe("Remove");
  await userEvent.keyboard("{Enter}");
  await expect.poll(focused).toBe("Yes");
  await userEvent.keyboard("{Enter}");
  await expect.element(page.getByRole("dialog", { name: "Second" })).not.toBeInTheDocument();
  await userEvent.keyboard("{Tab}{Tab}");
  expect(focused()).toBe("Rest");
});

test("a dialog's first button gets the focus, and Tab also reaches expandable parts", async () => {
  const content = () => [h("details", [h("summary", "Private key"), "…"]), h("button", "Cancel"), h("button", "Leave")];
  mount(() => h(Modal, { show: true, ariaLabel: "Leave?" }, { default: content }));
  await expect.poll(focused).toBe("Cancel");
  await userEvent.keyboard("{Tab}{Tab}");
  expect(focused()).toBe("Private key");
});

test("at double text size, the buttons of a dialog still show their whole text", async () => {
  await page.viewport(375, 667);
  const root = document.documentElement;
  root.style.fontSize = "200%";
  const buttons = ["Delete for me", "Delete for everyone", "Cancel"].map((name) => h(BaseButton, () => name));
  mount(() => h(Modal, { show: true, ariaLabel: "Delete?" }, () => h(DialogContent, null, { buttons: () => buttons })));
  const dialog = page.getByRole("dialog").element();
  await expect.element(button("Delete for everyone")).toBeVisible();
  for (const part of [dialog, ...dialog.querySelectorAll("button")]) {
    expect(part.scrollWidth).toBeLessThanOrEqual(part.clientWidth);
    expect(part.scrollHeight).toBeLessThanOrEqual(part.clientHeight);
  }
  root.style.fontSize = "";
});

function tap(target: Element, { x, y }: { x: number; y: number }): void {
  const at = { bubbles: true, cancelable: true, detail: 1, clientX: x, clientY: y };
  target.dispatchEvent(new PointerEvent("pointerdown", { ...at, pointerType: "touch" }));
  for (const type of ["mousedown", "click"]) target.dispatchEvent(new MouseEvent(type, at));
}

async function tapTwice(name: string, position: { x: number; y: number }): Promise<void> {
  await expect.element(button(name)).toBeVisible();
  for (let taps = 0; taps < 2; taps++) {
    tap(document.elementFromPoint(position.x, position.y)!, position);
    await nextTick();
  }
}

test.each([
  ["mouse", (name: string, position: { x: number; y: number }) => button(name).dblClick({ position })],
  ["finger", tapTwice],
])(
  "a double click by %s neither presses a button that appears there meanwhile nor closes a dialog",
  async (_by, pressTwice) => {
    const stage = ref<"list" | "post" | "dialog">("list");
    const presses = ref(0);
    const style = "position: fixed; inset: 0; width: 100%; height: 100%";
    const go = (next: typeof stage.value) => () => (stage.value = next);
    const pause = () => new Promise((resolve) => setTimeout(resolve, 400));
    await pause(); // a dialog may just have opened in the test before
    blockAccidentalClicks();
    mount(() => [
      stage.value === "list" && h("button", { key: 1, style, onClick: go("post") }, "Open"),
      stage.value === "post" && h("div", { key: 2 }, h("button", { style, onClick: () => presses.value++ }, "Rate")),
      stage.value !== "post" &&
        h("button", { key: 3, style: "position: fixed; inset: 0 auto auto 0", onClick: go("dialog") }, "Ask"),
      h(Modal, { show: stage.value === "dialog", ariaLabel: "Post", onClose: go("list") }, { default: () => "…" }),
    ]);
    await pressTwice("Open", { x: 100, y: 100 });
    await expect.element(button("Rate")).toBeVisible();
    expect(presses.value).toBe(0);
    await pressTwice("Rate", { x: 200, y: 200 });
    expect(presses.value).toBe(2);

    stage.value = "list";
    await pressTwice("Ask", { x: 5, y: 5 }); // beside the dialog
    await pause(); // it would have closed
    await expect.element(page.getByRole("dialog")).toBeVisible();
  },
);

test("a tap presses no button in a dialog that has just opened by itself", async () => {
  const presses = ref(0);
  const isShown = ref(false);
  const pause = () => new Promise((resolve) => setTimeout(resolve, 400));
  await pause();
  blockAccidentalClicks();
  const answer = () => h("button", { onClick: () => presses.value++ }, "Accept");
  mount(() => h(Modal, { show: isShown.value, ariaLabel: "Call" }, { default: answer }));
  isShown.value = true;
  await nextTick();
  tap(button("Accept").element(), { x: 200, y: 200 });
  expect(presses.value).toBe(0);
  await pause();
  tap(button("Accept").element(), { x: 200, y: 200 });
  expect(presses.value).toBe(1);
});

test("a held key presses no button in the dialog that it has opened, but repeats in a text field", async () => {
  blockAccidentalClicks();
  const isAsking = ref(false);
  const presses = ref(0);
  mount(() => [
    h("button", { onClick: () => (isAsking.value = true) }, "Clear"),
    h(Modal, { show: isAsking.value, ariaLabel: "Sure?" }, () =>
      h("button", { onClick: () => presses.value++ }, "Yes"),
    ),
    h("textarea"),
  ]);
  (button("Clear").element() as HTMLElement).focus();
  await userEvent.keyboard("{Enter>9/}");
  expect([focused(), presses.value]).toEqual(["Yes", 0]);
  await userEvent.keyboard("{Enter}");
  expect(presses.value).toBe(1);

  const field = document.querySelector("textarea")!;
  field.focus();
  await userEvent.keyboard("{Enter>3/}");
  expect(field.value).toBe("\n\n\n");
});

test("a double tap on the back button goes back twice, and presses no button that appears there", async () => {
  const depth = ref(2);
  const presses = ref(0);
  const style = "position: fixed; inset: 0 auto auto 0";
  blockAccidentalClicks();
  mount(() =>
    depth.value
      ? h(LeaveButton, { key: depth.value, style, onClick: () => depth.value-- })
      : h("button", { style, onClick: () => presses.value++ }, "Call"),
  );
  await tapTwice("Back", { x: 9, y: 9 });
  expect(depth.value).toBe(0);
  depth.value = 1;
  await new Promise((resolve) => setTimeout(resolve, 400));
  await tapTwice("Back", { x: 9, y: 9 });
  expect([depth.value, presses.value]).toEqual([0, 0]);
});

test("initials replace a picture that can't be loaded, until there is another one", async () => {
  const src = ref("data:image/png;base64,AAAA");
  mount(() => h(Avatar, { src: src.value, name: "Anna Petrova" }));
  const picture = () => document.querySelector("img");
  await expect.poll(picture).toBeNull();
  await expect.element(page.getByRole("img", { name: "Anna Petrova" })).toHaveTextContent("AP");
  src.value = "data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==";
  await expect.poll(() => picture()?.naturalWidth).toBe(1);
});
