import "#shared/lib/loading/polyfills";
import "#app/style.css";
import { pendingLogouts } from "#entities/auth/sessions/index";
import { loadLegacyScripts } from "#entities/platform/scriptLoading";
import { abortDatabaseWorkOnPageHide } from "#shared/lib/storage/backForwardCache";
import { bootstrap } from "#app/bootstrap";
import { wireDeepLinkSources } from "#app/deepLinks";
import { refuseStrayFiles } from "#app/strayFiles";
import { keepTranslationFresh } from "#app/translatedPage";

/** A top-level `await` would make the browser show the page as loading until the end of the start. */
async function start(): Promise<void> {
  abortDatabaseWorkOnPageHide();
  const starting = bootstrap();
  wireDeepLinkSources();
  const app = await starting;
  if (!app) return;
  keepTranslationFresh();
  refuseStrayFiles();
  app.mount("#app");
  if (pendingLogouts.list().length)
    void import("#entities/auth/index").then(({ useAuthStore }) => useAuthStore().finishPendingLogouts());
  loadLegacyScripts().catch(() => {}); // a guest's first page doesn't need them; the next page reports failures
}

void start();
