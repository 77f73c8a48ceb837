/** Opens links that lead from outside into the application, and those that its desktop shell sends. */
import { pretry } from "#entities/platform/lib/waiting";
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import { settings } from "#shared/config/settings";
import { sleep } from "#shared/lib/async/timeout";
import { parameters } from "../../lib/index";
import type { Platform } from "../platform";

const CONNECT_DELAY_MS = 500;

const page = globalThis as {
  universalLinks?: { subscribe(event: string, listener: (event: { url: string }) => void): void };
};

const sitesOf = (host: string): string[] => [`https://test.${host}/`, `https://${host}/`];
const LINK_PREFIXES = ["halvora://", ...sitesOf(settings.platformSite), "merelin://", ...sitesOf(settings.socialSite)];

async function open(platform: Platform, link: string): Promise<void> {
  const { app, matrixchat, ui } = platform;
  await pretry(() => app.appready);
  const isSignedIn = await new Promise<boolean>((resolve) => app.user.isState(resolve));
  const href = LINK_PREFIXES.reduce((path, prefix) => path.replace(prefix, ""), link);
  const isWelcome = isSignedIn && href.includes("welcome?");
  if (href && !ui.externalFromCurrentUrl() && !isWelcome) app.nav.api.load({ open: true, href, history: true });

  const { connect, publicroom, ps, ref } = parameters(link, true) as Record<string, string | undefined>;
  matrixchat.connectWith = connect || null;
  matrixchat.joinRoom = publicroom || null;
  if (!ps && !publicroom && !connect && !app.curation?.()) matrixchat.backtoapp();
  if (ref) app.setref?.(ref);
  await sleep(CONNECT_DELAY_MS);
  await matrixchat.wait();
  await matrixchat.connect();
}

/** The listeners stay until the page is closed. */
export function openExternalLinks(platform: Platform): void {
  const openLink = (link: string) =>
    void open(platform, link).catch((error: unknown) => console.warn("[corvel] link:", error));
  desktopIpc?.on("nav-message", (_event, { type, msg }) => type === "action" && openLink(msg));
  desktopIpc?.on(
    "open-chat",
    (_event, { roomid }) => void platform.matrixchat.wait().then((core) => core.gopage(`/chat?id=${roomid}`)),
  );
  page.universalLinks?.subscribe("nav-message", ({ url }) => openLink(url));
}
