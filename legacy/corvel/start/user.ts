/** Loads the signed-in user's data, and starts the account's queue and chat. */
import { Timers } from "#shared/lib/async/timers";
import { ricfbl } from "../../lib/index";
import type { Platform } from "../platform";
import { loadAll } from "./loadAll";

const POPUPS_DELAY_MS = 1000;
const TERMS_DELAY_MS = 5000;
const OWN_DATA_DELAY_MS = 3000;

const page = globalThis as { initShadowPopups?(): void };
const warn = (error: unknown) => console.warn("[corvel]", error);

/** `signal` stops the timers and requests of this start. */
export async function startUser(platform: Platform, signal: AbortSignal): Promise<void> {
  const { app, matrixchat } = platform;
  const timers = new Timers();
  signal.addEventListener("abort", () => timers.end(), { once: true });
  platform.preparingUser = true;
  matrixchat.destroy();
  platform.checkfeatures();
  app.hsdk.clearStorageAndObjects();
  app.hsdk.clearIdCacheAll();

  const isSignedIn = await new Promise<boolean>((answer) => app.user.isState(answer));
  if (signal.aborted) return;
  timers.start("popups", POPUPS_DELAY_MS, () => {
    if (!app.television) page.initShadowPopups?.();
  });
  if (isSignedIn) await openAccount(platform, signal);
  if (signal.aborted) return;
  platform.preparingUser = false;
  platform.loadingWithErrors = platform.hasErrors();
  const actionSubType = isSignedIn ? "AUTHORIZED_SESSION" : "UNAUTHORIZED_SESSION";
  app.Logger?.info?.({ actionId: "SESSION_STARTED", actionSubType });
  app.initApplications?.();
  if (!isSignedIn) return;
  timers.start("terms", TERMS_DELAY_MS, platform.acceptterms);
  timers.start("jury", OWN_DATA_DELAY_MS, platform.sdk.jury.updatejurycount);
  timers.start("key", OWN_DATA_DELAY_MS, platform.ui.showkeyafterregistration);
  ricfbl(() => {
    if (!signal.aborted) startWhenIdle(platform, signal);
  });
}

async function openAccount(platform: Platform, signal: AbortSignal): Promise<void> {
  const { app, sdk, matrixchat, firebase, ws } = platform;
  await app.Actions.prepare();
  if (signal.aborted) return;
  await loadAll({
    addresses: sdk.addresses.init,
    "own state": sdk.ustate.me,
    "own profile": sdk.user.get,
    settings: sdk.usersettings.init,
    chat: (done) => matrixchat.importifneed(() => done()), // reports its errors itself
    pushes: firebase!.init,
    articles: sdk.articles.init,
    categories: sdk.categories.load,
    activity: sdk.activity.load,
    "liked tags": sdk.memtags.load,
    recommendations: sdk.recommendations.init,
    "feed settings": sdk.node.shares.parameters.load,
    "what was read": sdk.sharesObserver.init,
    "blocked comments": sdk.comments.loadblocked,
    notifications: sdk.notifications.initcl,
    payments: sdk.payments.prepare,
  });
  if (signal.aborted) return;
  ws!.init();
  const account = app.Actions.addAccount(app.user.address.value!);
  if (app.hsdk.userState.getmy()) account.setStatus(true);
  account.updateUnspents(0).catch(warn); // the list loaded before lacks the wallet addresses
}

/** Parts that may start late. */
function startWhenIdle({ app, sdk, matrixchat, cryptography }: Platform, signal: AbortSignal): void {
  matrixchat.init();
  app.peertubeHandler?.init?.();
  cryptography.prepare();
  sdk.pool.init();
  sdk.user.subscribeRef();
  // `apptochat` adds "pc=1" when it opens the chat
  if (app.curation?.() && app.user.validate && app.nav.get?.href() === "userpage?pc=1")
    void matrixchat.wait().then((core) => {
      if (!signal.aborted) core.apptochat!();
    });
}
