/** Runs before the page is first painted, so that a dark phone does not flash white. */
import { LEGACY_SCRIPTS } from "#entities/platform/scriptNames";
import { useStoredValue } from "#shared/lib/storedValue";
import { showTheme, storedTheme, systemTheme } from "#shared/ui/startTheme";

showTheme(storedTheme() ?? systemTheme());

// Some Android web views turn the document around when the phone speaks a right-to-left language.
const root = document.documentElement;
new MutationObserver(() => {
  if (root.dir !== "ltr") root.dir = "ltr";
}).observe(root, { attributeFilter: ["dir"] });

// For all but a guest's first page the start waits for these: on their way before the module that runs them has come.
const isGuest = !useStoredValue("activeAccount").value && !/^#\/(login|register)/.test(location.hash);
for (const href of isGuest ? [] : LEGACY_SCRIPTS)
  document.head.append(Object.assign(document.createElement("link"), { rel: "preload", as: "script", href }));
