/** The store "theme": the appearance settings of this device. It sets attributes and variables on the root element for `tokens.css`. */
import { defineStore } from "pinia";
import { computed, ref, watch, type Ref } from "vue";
import { useEventListener } from "#shared/lib/page/eventListener";
import { useMediaQuery } from "#shared/lib/page/screen";
import { storageKey, useStoredValue } from "#shared/lib/storage/storedValue";
import { showTheme, storedTheme, systemTheme, Theme } from "./startTheme";

export { Theme };

export const ACCENT_COLORS = [
  { name: "Blue", value: "#3B82F6" },
  { name: "Purple", value: "#8B5CF6" },
  { name: "Green", value: "#10B981" },
  { name: "Orange", value: "#F59E0B" },
  { name: "Pink", value: "#EC4899" },
  { name: "Red", value: "#EF4444" },
  { name: "Teal", value: "#14B8A6" },
] as const;
export const FONT_SIZE_MAP = { small: "14px", default: "16px", large: "18px", xlarge: "20px" };
export const DENSITY_MAP = { compact: "2px", default: "8px", comfortable: "14px" };
export const BUBBLE_RADIUS_MAP = {
  sharp: { main: "4px", small: "2px" },
  default: { main: "16px", small: "4px" },
  round: { main: "24px", small: "8px" },
};
export const DEFAULT_QUICK_REACTIONS = ["👍", "❤️", "😂", "😮", "😢", "🔥"];
const RECENT_EMOJIS = 24;

type FontSize = keyof typeof FONT_SIZE_MAP;
type Density = keyof typeof DENSITY_MAP;
type BubbleCorners = keyof typeof BUBBLE_RADIUS_MAP;

const setProperty = (name: string, value: string) => document.documentElement.style.setProperty(name, value);

function showAccent(color: string): void {
  const parts = [1, 3, 5].map((at) => parseInt(color.slice(at, at + 2), 16)).join(", ");
  for (const name of ["--color-bg-ac", "--color-bg-ac-rgb", "--chat-bubble-own"]) setProperty(name, parts);
}

function showCorners(corners: BubbleCorners): void {
  setProperty("--bubble-radius", BUBBLE_RADIUS_MAP[corners].main);
  setProperty("--bubble-radius-small", BUBBLE_RADIUS_MAP[corners].small);
}

interface Choice<T> {
  state: Ref<T>;
  set(value: T): void;
  reset(): void;
  /** Applies the value to the root element. */
  show(): void;
  /** Reads the value again after another window has changed it in local storage. */
  follow(key: string | null): void;
}

/** A setting: read once, and stored at each change. An invalid stored value counts as missing. */
function createChoice<T>(
  name: string,
  initial: T,
  valid: (value: T) => boolean,
  show: (value: T) => void = () => {},
): Choice<T> {
  const read = () => {
    const { value } = useStoredValue<T>(name);
    return value !== undefined && valid(value) ? value : initial;
  };
  const state = ref(read()) as Ref<T>;
  const set = (value: T) => {
    state.value = value;
    useStoredValue<T>(name).setLSValue(value);
    show(value);
  };
  const follow = (key: string | null) => {
    if (key !== storageKey(name)) return;
    state.value = read();
    show(state.value);
  };
  return { state, set, reset: () => set(initial), show: () => show(state.value), follow };
}

const isBoolean = (value: unknown) => typeof value === "boolean";
const isText = (value: unknown) => typeof value === "string";
const isTextList = (value: unknown) => Array.isArray(value) && value.every(isText);
const isKeyOf = (map: object) => (value: string) => Object.hasOwn(map, value);

export const useThemeStore = defineStore("theme", () => {
  /** Empty until the user chooses a theme: the application then follows the system's. */
  const theme = ref<Theme | "">(storedTheme() ?? "");
  const isSystemDark = useMediaQuery("(prefers-color-scheme: dark)");
  const isDarkMode = computed(() => (theme.value ? theme.value === Theme.dark : isSystemDark.value));
  const show = () => showTheme(isDarkMode.value ? Theme.dark : Theme.light);
  watch(isDarkMode, show, { flush: "sync" });

  const accentColor = createChoice<string>(
    "accent_color",
    ACCENT_COLORS[0].value,
    (v) => /^#[\da-f]{6}$/i.test(v),
    showAccent,
  );
  const fontSize = createChoice<FontSize>("font_size", "default", isKeyOf(FONT_SIZE_MAP), (key) =>
    setProperty("--font-size-base", FONT_SIZE_MAP[key]),
  );
  const messageDensity = createChoice<Density>("message_density", "default", isKeyOf(DENSITY_MAP), (key) =>
    setProperty("--message-spacing", DENSITY_MAP[key]),
  );
  const bubbleCorners = createChoice<BubbleCorners>(
    "bubble_corners",
    "default",
    isKeyOf(BUBBLE_RADIUS_MAP),
    showCorners,
  );
  const animationsEnabled = createChoice<boolean>("animations", true, isBoolean, (on) =>
    document.documentElement.setAttribute("data-animations", `${on}`),
  );
  const prefersReducedMotion = useMediaQuery("(prefers-reduced-motion: reduce)");
  /** For animations that scripts start. `tokens.css` disables the others. */
  const mayAnimate = computed(() => animationsEnabled.state.value && !prefersReducedMotion.value);
  const showAvatarsInChat = createChoice<boolean>("show_avatars", true, isBoolean);
  const animatedReactions = createChoice<boolean>("animatedReactions", true, isBoolean);
  const chatWallpaper = createChoice<string>("chat_wallpaper", "", isText);
  const showTimestamps = createChoice<boolean>("show_timestamps", true, isBoolean);
  const messageGrouping = createChoice<boolean>("message_grouping", true, isBoolean);
  const quickReactions = createChoice("quick_reactions", DEFAULT_QUICK_REACTIONS, isTextList);
  const recentEmojis = createChoice<string[]>("recent_emojis", [], isTextList);

  const choices = [
    accentColor,
    fontSize,
    messageDensity,
    bubbleCorners,
    animationsEnabled,
    showAvatarsInChat,
    animatedReactions,
    chatWallpaper,
    showTimestamps,
    messageGrouping,
    quickReactions,
    recentEmojis,
  ];

  function setTheme(value: Theme): void {
    theme.value = value;
    useStoredValue<Theme>("theme").setLSValue(value);
  }

  useEventListener<StorageEvent>(window, "storage", ({ key }) => {
    if (key === storageKey("theme")) theme.value = storedTheme() ?? "";
    for (const choice of choices) choice.follow(key);
  });

  /** Applies all settings at the start. */
  function initTheme(): void {
    show();
    for (const choice of choices) choice.show();
  }

  function resetToDefaults(): void {
    setTheme(systemTheme());
    for (const { reset } of choices) reset();
  }

  return {
    theme,
    isDarkMode,
    accentColor: accentColor.state,
    fontSize: fontSize.state,
    messageDensity: messageDensity.state,
    bubbleCorners: bubbleCorners.state,
    animationsEnabled: animationsEnabled.state,
    mayAnimate,
    showAvatarsInChat: showAvatarsInChat.state,
    animatedReactions: animatedReactions.state,
    chatWallpaper: chatWallpaper.state,
    showTimestamps: showTimestamps.state,
    messageGrouping: messageGrouping.state,
    quickReactions: quickReactions.state,
    recentEmojis: recentEmojis.state,
    initTheme,
    setTheme,
    toggleTheme: () => setTheme(isDarkMode.value ? Theme.light : Theme.dark),
    setAccentColor: accentColor.set,
    setFontSize: fontSize.set,
    setMessageDensity: messageDensity.set,
    setBubbleCorners: bubbleCorners.set,
    setAnimationsEnabled: animationsEnabled.set,
    setShowAvatarsInChat: showAvatarsInChat.set,
    setAnimatedReactions: animatedReactions.set,
    setChatWallpaper: chatWallpaper.set,
    setShowTimestamps: showTimestamps.set,
    setMessageGrouping: messageGrouping.set,
    setQuickReactions: quickReactions.set,
    addRecentEmoji: (emoji: string) =>
      recentEmojis.set([emoji, ...recentEmojis.state.value.filter((other) => other !== emoji)].slice(0, RECENT_EMOJIS)),
    resetToDefaults,
  };
});
