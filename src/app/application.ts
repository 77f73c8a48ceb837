import type { Pinia } from "pinia";
import { createApp, type App } from "vue";
import { loadDownloadBanner } from "#features/download/index";
import AppRoot from "#app/AppRoot.vue";
import { migrateAll } from "#app/migrations";
import { createAppRouter } from "#app/router";
import { isSignedIn, loadSignedIn } from "#app/signedIn/index";

/** The application with the code of its first page, ready to be mounted. */
export async function createApplication(pinia: Pinia): Promise<App> {
  await migrateAll();
  const app = createApp(AppRoot);
  app.config.errorHandler = (error, _component, where) => console.error(`[App] Error in ${where}:`, error);
  const router = createAppRouter();
  app.use(pinia).use(router);
  await Promise.all([
    router.isReady(),
    isSignedIn() && loadSignedIn().then((chat) => chat.readStoredRooms()),
    loadDownloadBanner(),
  ]);
  return app;
}
