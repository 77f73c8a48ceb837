import { loadScript } from "#shared/lib/loading/loadScript";
import { legacyAppConfig } from "./legacyApp";
import { LEGACY_SCRIPTS } from "./scriptNames";

const missing = [...LEGACY_SCRIPTS];
let loading: Promise<void> | undefined;

/** Loads the older client's scripts once per page. After a failure, the next call loads those that are missing. */
export function loadLegacyScripts(): Promise<void> {
  Object.assign(globalThis, { testhalvora: false, HALVORAINSTANCE: legacyAppConfig, app: legacyAppConfig });
  return (loading ??= loadInOrder());
}

async function loadInOrder(): Promise<void> {
  try {
    while (missing.length) {
      await loadScript(missing[0]); // preloaded, see src/app/beforePaint.ts
      missing.shift();
    }
  } catch (error) {
    loading = undefined;
    console.error("Failed to load chat scripts", error);
    throw error;
  }
}
