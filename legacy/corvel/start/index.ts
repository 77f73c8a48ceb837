/** The start of the platform object: first the connection to the nodes, then the signed-in user's data. */
import { isInOlderShell } from "#entities/platform/lib/device";
import { Timers } from "#shared/lib/async/timers";
import { callBack } from "../callbacks";
import { FocusListener } from "../environment/focus";
import { initSounds } from "../environment/sounds";
import { TitleManager } from "../environment/title";
import { Firebase } from "../notifications/pushTokens";
import { WSn } from "../notifications/socket";
import type { Platform } from "../platform";
import type { Payments } from "../sdk/content/payments";
import { loadAll } from "./loadAll";
import { offerNodeUpdates } from "./localNode";

const PROXY_TIMEOUT_MS = 6000;
const SOUNDS_DELAY_MS = 35_000;
const TIME_INTERVAL_MS = 60_000;
const TAGS_DELAY_MS = 1000;

/** Published by the page: a payment library, and the site's configuration. */
const page = globalThis as {
  __MerelinLib?: new (configuration?: object) => { payments: Payments["make"] };
  project_config?: object;
};

/** `signal` stops the timers and listeners of this start. */
export async function start(platform: Platform, signal: AbortSignal): Promise<void> {
  const { app, matrixchat, sdk } = platform;
  const timers = new Timers();
  signal.addEventListener("abort", () => timers.end(), { once: true });
  if (!isInOlderShell()) sdk.syncStorage.init();
  platform.preparing = true;
  sdk.registrations.load();
  platform.applications = platform.__applications();
  sdk.lentaMethod.load();
  sdk.uiScale.load();
  sdk.uiScale.listenScalingEvents();
  sdk.system16.init();
  sdk.broadcaster.init();
  timers.start("sounds", SOUNDS_DELAY_MS, initSounds);
  if (page.__MerelinLib) sdk.payments.make = new page.__MerelinLib(page.project_config).payments;

  await app.api.wait.ready("use", PROXY_TIMEOUT_MS);
  const working = await app.api.changeProxyIfNeed();
  if (signal.aborted) return;
  const local = app.api.get.direct();
  if (!working && local) await platform.directdialog(local);
  if (signal.aborted) return;
  if (local) offerNodeUpdates(app, local);
  const loadingNodeData = loadAll({
    "closed video servers": (done) => callBack(app.api.getPeertubeserversList(), done),
    time: sdk.node.get.time,
  });
  // the notification socket reports new blocks, but it may be silent for long
  timers.repeat("time", TIME_INTERVAL_MS, () => sdk.node.get.time(matrixchat.sendBlockHeight));
  timers.start("tags", TAGS_DELAY_MS, () => sdk.tags.cloud());

  platform.ws?.destroy();
  platform.ws = new WSn(platform);
  platform.firebase?.stop();
  platform.firebase = new Firebase(platform);
  platform.state.load();
  startEnvironment(platform, signal);
  sdk.captcha.load();
  sdk.videos.init();
  platform.preparing = false;
  platform.preparePeertubeServer().catch(() => {}); // most pages can't upload videos
  await new Promise<void>((done, fail) => platform.prepareUser((_result, error) => (error ? fail(error) : done())));
  await loadingNodeData;
  if (signal.aborted) return;
  platform.ui.externalFromCurrentUrl();
  sdk.theme.load();
}

function startEnvironment(platform: Platform, signal: AbortSignal): void {
  const listener = new FocusListener(platform);
  const title = new TitleManager(platform.app);
  platform.focusListener = listener;
  platform.titleManager = title;
  listener.init();
  signal.addEventListener(
    "abort",
    () => {
      listener.destroy();
      title.clear();
    },
    { once: true },
  );
}
