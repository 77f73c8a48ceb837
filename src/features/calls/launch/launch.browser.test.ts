import { createPinia } from "pinia";
import { expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import { createApp, h } from "vue";
import { deleteChatDb, initChatDb } from "#entities/chat/kit/index";
import { leaveChat, useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { loadCurrentTexts } from "#shared/i18n/index";
import { CallProviderPicker, provideCallLauncher } from "./index";

const startCall = vi.hoisted(() => vi.fn());
vi.mock("../useCallService", () => ({ useCallService: () => ({ startCall }), followCalls: vi.fn() }));

const JITSI = { label: 'My "Jitsi"', urlTemplate: "https://meet.example/anna" };
const ZOOM = { label: "Zoom", urlTemplate: "https://zoom.example/1" };
const CALL = "the built-in call";

test.each([
  ["two people", [], false, [], CALL],
  ["two people with one link", [JITSI], false, ["Kavro (built-in)", 'My "Jitsi"https://meet.example/anna'], CALL],
  ["a group with one link", [JITSI], true, [], JITSI],
  [
    "a group with two links",
    [JITSI, ZOOM],
    true,
    ['My "Jitsi"https://meet.example/anna', "Zoomhttps://zoom.example/1"],
    JITSI,
  ],
  ["a group without links", [], true, [], undefined],
])("which calls are offered to %s", async (_, providers, isGroup, offered, first) => {
  await loadCurrentTexts();
  vi.clearAllMocks();
  const openWindow = vi.spyOn(window, "open").mockReturnValue(null);
  document.body.replaceChildren(document.createElement("main"));
  let launcher!: ReturnType<typeof provideCallLauncher>;
  const app = createApp({
    setup() {
      launcher = provideCallLauncher();
      const { pickerOpen, pickerOptions, pickerAnchor, pick: onPick, closePicker: onClose } = launcher;
      return () => {
        const [show, options, anchor] = [pickerOpen.value, pickerOptions.value, pickerAnchor.value];
        return h(CallProviderPicker, { show, options, anchor, onPick, onClose });
      };
    },
  });
  app.use(createPinia());
  const chat = app.runWithContext(useChatStore);
  const kit = initChatDb("PMe", async () => null);
  for (const provider of providers) await kit.callProviders.add(provider);
  chat.setChatDbKit(kit);
  onTestFinished(async () => {
    app.unmount();
    leaveChat();
    await deleteChatDb();
  });
  app.mount("main");

  const room = { id: "!room", isGroup } as DisplayRoom;
  await expect.poll(() => launcher.canCall({ ...room, isGroup: true })).toBe(providers.length > 0);
  expect(launcher.canCall(room)).toBe(!!first);
  launcher.launch(room, "video", document.querySelector("main"));
  const items = page.getByRole("menuitem");
  await expect.poll(() => items.elements().map((item) => item.textContent?.trim())).toEqual(offered);
  if (offered.length) await items.first().click();

  if (first === CALL) return expect(startCall).toHaveBeenCalledExactlyOnceWith("!room", "video");
  expect(startCall).not.toHaveBeenCalled();
  if (typeof first !== "object") return expect(openWindow).not.toHaveBeenCalled();
  expect(openWindow).toHaveBeenCalledExactlyOnceWith(first.urlTemplate, "_blank", "noopener,noreferrer");
  await expect
    .poll(() => kit.db.pendingOps.toArray())
    .toMatchObject([
      {
        type: "send_message",
        payload: { content: '{"_callLink":true,"url":"https://meet.example/anna","label":"My \\"Jitsi\\""}' },
      },
    ]);
});
