import { createPinia, setActivePinia } from "pinia";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createApp, effectScope, h, nextTick, ref } from "vue";
import { translate, useLocaleStore, useTranslator } from "#shared/i18n/index";
import { useThemeStore } from "#shared/ui/theme";
import { handleBackButton, useBackButtonHandler } from "../interaction/backButton";
import { onNetworkChange } from "./connectivity";
import { useToday } from "./today";

const root = document.documentElement;

beforeEach(() => {
  localStorage.clear();
  setActivePinia(createPinia());
});
afterEach(() => vi.restoreAllMocks());

test("the page starts in the browser's language, and a chosen one applies everywhere at once", () => {
  vi.spyOn(navigator, "language", "get").mockReturnValue("ru-RU");
  const { t } = useTranslator();
  expect([t("date.today"), translate("date.today"), root.lang]).toEqual(["Сегодня", "Сегодня", "ru"]);
  useLocaleStore().setLocale("en");
  expect([t("date.today"), translate("date.today"), root.lang]).toEqual(["Today", "Today", "en"]);
  useLocaleStore().setLocale("de"); // has no dictionary
  expect([t("date.today"), t("chat.inviteGroup", { name: "$&" })]).toEqual(["Today", "You're invited to join $&"]);
});

test("the theme is the system's until the user changes it, and invalid stored settings are ignored", async () => {
  localStorage.setItem("kavro-chat:font_size", '"enormous"');
  localStorage.setItem("kavro-chat:show_avatars", "false");
  localStorage.setItem("kavro-chat:quick_reactions", "[]");
  const theme = useThemeStore();
  theme.initTheme();
  expect(root.getAttribute("theme")).toBe("light");
  expect([theme.fontSize, theme.showAvatarsInChat, theme.quickReactions]).toEqual(["default", false, []]);

  theme.toggleTheme();
  theme.setAccentColor("#F59E0B");
  theme.addRecentEmoji("🔥");
  theme.addRecentEmoji("👍");
  theme.addRecentEmoji("🔥");
  setActivePinia(createPinia()); // as after a reload
  const later = useThemeStore();
  later.initTheme();
  expect([later.isDarkMode, root.getAttribute("theme"), later.recentEmojis]).toEqual([true, "black", ["🔥", "👍"]]);
  expect(root.style.getPropertyValue("--color-bg-ac")).toBe("245, 158, 11");

  later.resetToDefaults();
  expect([later.theme, later.accentColor, later.showAvatarsInChat]).toEqual(["light", "#3B82F6", true]);
});

test("the back button closes the last opened dialog, then the other one and the panel, and then nothing", async () => {
  const open = { panel: ref(true), first: ref(false), second: ref(false) };
  const closed: string[] = [];
  const part = (name: keyof typeof open, priority: number) => ({
    setup() {
      const close = () => {
        closed.push(name);
        open[name].value = false;
        return true;
      };
      useBackButtonHandler(name, priority, close, open[name]);
      return () => null;
    },
  });
  const [panel, first, second] = [part("panel", 80), part("first", 90), part("second", 90)];
  const app = createApp(() => [h(panel), h(first), h(second)]);
  app.mount(document.createElement("div"));
  open.second.value = true;
  await nextTick();
  open.first.value = true;
  await nextTick();
  for (let press = 0; press < 3; press++) {
    expect(handleBackButton()).toBe(true);
    await nextTick();
  }
  expect(closed).toEqual(["first", "second", "panel"]);
  open.panel.value = true;
  app.unmount();
  expect(handleBackButton()).toBe(false);
});

test("a change of the network is reported once, and not after the listener was removed", () => {
  const online = vi.spyOn(navigator, "onLine", "get");
  const seen = vi.fn();
  const stop = onNetworkChange(seen);
  online.mockReturnValue(false);
  dispatchEvent(new Event("offline"));
  dispatchEvent(new Event("offline"));
  expect(seen).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ connected: false, type: "none", previousConnected: true }),
  );
  stop();
  online.mockReturnValue(true);
  dispatchEvent(new Event("online"));
  expect(seen).toHaveBeenCalledTimes(1);
});

test("the current day changes at midnight", () => {
  vi.useFakeTimers({ now: new Date(2026, 11, 31, 23, 58, 30) });
  const scope = effectScope();
  const today = scope.run(useToday)!;
  expect(today.value).toContain("Dec 31 2026");
  vi.advanceTimersByTime(90_000);
  expect(today.value).toContain("Jan 01 2027");
  scope.stop();
  vi.useRealTimers();
});
