import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createApp, h, reactive, type App } from "vue";
import { useBackButtonHandler } from "#shared/lib/interaction/backButton";
import { useClosing } from "#app/useClosing";

const open = reactive({ chat: false, panel: false, dialog: false });
type Name = keyof typeof open;

const part = (name: Name, priority: number) => ({
  setup() {
    const close = () => {
      open[name] = false;
      return true;
    };
    useBackButtonHandler(name, priority, close, () => open[name]);
    return () => null;
  },
});
const [chat, panel, dialog] = [part("chat", 60), part("panel", 80), part("dialog", 90)];

let app: App;
beforeEach(() => {
  if (!history.state) history.replaceState({}, ""); // as the router does
  app = createApp({
    setup() {
      useClosing();
      return () => [h(chat), h(panel), h(dialog)];
    },
  });
  app.mount(document.createElement("div"));
});
afterEach(() => app.unmount());

const steps = () => (history.state?.steps?.count as number) ?? 0;
const opened = () => Object.keys(open).filter((name) => open[name as Name]);
const press = (key: KeyboardEventInit) =>
  document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true, ...key }));

/** Waits, since the history is updated after the event. */
const expectOpen = (...names: Name[]) =>
  expect.poll(() => ({ opened: opened(), steps: steps() })).toEqual({ opened: names, steps: names.length });

test("Escape and the browser's back button close the dialog, the panel and the chat one after the other", async () => {
  Object.assign(open, { chat: true, panel: true, dialog: true });
  await expectOpen("chat", "panel", "dialog");
  press({ isComposing: true }); // belongs to the input method
  press({ repeat: true });
  history.back();
  await expectOpen("chat", "panel");
  press({});
  await expectOpen("chat");
  history.back();
  await expectOpen();
});

test("closing a panel in another way removes its history entry, and the forward button opens nothing", async () => {
  const address = location.href;
  Object.assign(open, { chat: true, dialog: true });
  await expectOpen("chat", "dialog");
  open.dialog = false;
  await expectOpen("chat");
  open.chat = false;
  open.panel = true; // before the history is updated
  await expectOpen("panel");
  history.back();
  await expectOpen();
  const returned = vi.fn();
  addEventListener("popstate", returned);
  history.forward();
  await expect.poll(() => returned.mock.calls.length).toBe(2); // forward by the test, and back by the application
  removeEventListener("popstate", returned);
  await expectOpen();
  expect(location.href).toBe(address);
});
