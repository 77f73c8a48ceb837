/** Runs before the page is first painted, so that a dark phone does not flash white. */
import { LEGACY_SCRIPTS } from "#entities/platform/scriptNames";
import { beforeStart as en } from "#shared/i18n/en/beforeStart";
import { currentLocale, languageOf } from "#shared/i18n/language";
import { beforeStart as ru } from "#shared/i18n/ru/beforeStart";
import { replaceRefusedStorage } from "#shared/lib/storage/memoryStorage";
import { useStoredValue } from "#shared/lib/storage/storedValue";
import { showTheme, storedTheme, systemTheme } from "#shared/ui/startTheme";

replaceRefusedStorage();
showTheme(storedTheme() ?? systemTheme());

// Some Android web views set the direction of the document to that of the phone's language.
const root = document.documentElement;
new MutationObserver(() => {
  if (root.dir !== "ltr") root.dir = "ltr";
}).observe(root, { attributeFilter: ["dir"] });

// After an update, a cached page refers to scripts that the server no longer has. A reload loads the new page.
const [navigation] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
const reloadOnce = ({ target }: Event) => {
  if (!(target instanceof HTMLScriptElement) || target.type !== "module") return;
  if (navigation?.type !== "reload") location.reload();
  else if (document.readyState === "loading") addEventListener("DOMContentLoaded", showLoadError);
  else showLoadError();
};
addEventListener("error", reloadOnce, { capture: true });

/** Replaces the boot screen when its own code could not be loaded. */
function showLoadError(): void {
  const texts = languageOf(currentLocale()) === "ru" ? ru : en;
  const sentence = Object.assign(document.createElement("p"), { textContent: texts["boot.partMissing"] });
  const retry = { className: "retry", textContent: texts["boot.retry"], onclick: () => location.reload() };
  document.querySelector(".boot")?.replaceChildren(sentence, Object.assign(document.createElement("button"), retry));
}

// Preloads files that the first page will import. The build lists them in `data-` attributes of this script, see vite.config.ts.
const preload = (link: Partial<HTMLLinkElement>) =>
  document.head.append(Object.assign(document.createElement("link"), link));
const { signedIn = "", ...texts } = (document.currentScript as HTMLScriptElement).dataset;
const isSignedIn = !!useStoredValue("activeAccount").value;
const files = `${texts[languageOf(currentLocale())] ?? ""} ${isSignedIn ? signedIn : ""}`;
for (const href of files.split(" ").filter(Boolean))
  preload(
    href.endsWith(".css")
      ? { rel: "preload", as: "style", crossOrigin: "anonymous", href }
      : { rel: "modulepreload", href },
  );
// The room list does not need the older client's scripts, so they have a low priority there.
if (isSignedIn || /^#\/(login|register)/.test(location.hash))
  for (const href of LEGACY_SCRIPTS)
    preload({ rel: "preload", as: "script", href, fetchPriority: isSignedIn ? "low" : "auto" });
