/** Gives the phone's status bar, which covers the top of the page, the colours of the theme. */
import { StatusBar, Style } from "@capacitor/status-bar";
import type { Pinia } from "pinia";
import { watch } from "vue";
import { useThemeStore } from "#shared/ui/theme";

const report = (error: unknown) => console.warn("[StatusBar]", error);

export function styleStatusBar(pinia: Pinia): void {
  const theme = useThemeStore(pinia);
  StatusBar.setOverlaysWebView({ overlay: true }).catch(report);
  watch(() => theme.isDarkMode, applyTheme, { immediate: true });
}

function applyTheme(isDark: boolean): void {
  StatusBar.setStyle({ style: isDark ? Style.Dark : Style.Light }).catch(report);
  const background = getComputedStyle(document.documentElement).getPropertyValue("--background-total-theme");
  const hex = background.split(",").map((part) => Number(part).toString(16).padStart(2, "0"));
  if (hex.length === 3) StatusBar.setBackgroundColor({ color: `#${hex.join("")}` }).catch(() => {}); // Android only
}
