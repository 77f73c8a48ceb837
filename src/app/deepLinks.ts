/**
 * Deep links from the desktop or phone shell: the scheme "kavro:" and the application's own site. They wait here until the root
 * component has installed its handlers.
 */
import { isValidRoomId } from "#entities/chat/messages/text";
import { serverUrl, settings } from "#shared/config/settings";
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";
import { getDesktopBridge } from "#shared/native/desktop";
import { isDesktopShell, isIOS, isNative } from "#shared/native/platform";

export interface DeepLinkHandlers {
  onInvite(link: { address: string }): void;
  onJoin(link: { roomId: string }): void;
  onMalformed?(url: string): void;
}

/** "cold-start" is the link that launched the application, "listener" one that arrived while it was running. */
type Source = "listener" | "cold-start";

const SCHEME = "kavro:";
const BUFFER_SIZE = 16;
const ECHO_TIMEOUT_MS = 5000;

const buffer: string[] = [];
let handlers: DeepLinkHandlers | null = null;
let launch: { url: string; at: number } | null = null;
let isWired = false;

export function wireDeepLinkSources(): void {
  if (isWired) return;
  isWired = true;
  if (isDesktopShell) getDesktopBridge()?.onDeepLink?.((url) => dispatchDeepLink(url, "listener"));
  else if (isNative) void wirePhoneShell();
}

async function wirePhoneShell(): Promise<void> {
  try {
    const { App } = await import("@capacitor/app");
    const link = isIOS ? await App.getLaunchUrl() : undefined;
    if (link) dispatchDeepLink(link.url, "cold-start");
    await App.addListener("appUrlOpen", ({ url }) => dispatchDeepLink(url, "listener"));
  } catch (error) {
    console.warn("[deep-link-handler] The phone shell reports no links:", error);
  }
}

export function dispatchDeepLink(url: string, source: Source): void {
  if (source === "cold-start") launch = { url, at: Date.now() };
  else if (isLaunchEcho(url)) return;
  if (handlers) return routeDeepLink(url, handlers);
  if (buffer.length < BUFFER_SIZE) buffer.push(url);
  else console.warn("[deep-link-handler] buffer full, dropping URL");
}

/** After a start by a link, iOS reports that link twice. */
function isLaunchEcho(url: string): boolean {
  if (launch && Date.now() - launch.at > ECHO_TIMEOUT_MS) launch = null;
  if (launch?.url !== url) return false;
  launch = null;
  return true;
}

/** Installs the handlers and passes the waiting links to them. */
export function setDeepLinkHandlers(installed: DeepLinkHandlers): void {
  handlers = installed;
  for (const url of buffer.splice(0)) routeDeepLink(url, installed);
}

export function routeDeepLink(url: string, { onInvite, onJoin, onMalformed }: DeepLinkHandlers): void {
  const link = parseAppLink(url);
  if (!link) return;
  try {
    const address = link.path === "invite" ? link.query.get("ref") : null;
    const roomId = roomIdOf(link);
    if (address && CHAIN_ADDRESS_PATTERN.test(address)) onInvite({ address });
    else if (isValidRoomId(roomId)) onJoin({ roomId });
    else onMalformed?.(url);
  } catch (error) {
    console.error("[deep-link-handler] handler threw:", error);
  }
}

interface AppLink {
  /** Without slashes at its ends. */
  path: string;
  query: URLSearchParams;
}

function roomIdOf({ path, query }: AppLink): string | null | undefined {
  if (path === "join") return query.get("room");
  if (!/^room(\/|$)/.test(path)) return;
  return query.get("room") ?? query.get("id") ?? decodePath(path.slice("room/".length));
}

function decodePath(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Null for links of other applications, and for shared content, which `sharedContent.ts` handles. */
export function parseAppLink(text: string): AppLink | null {
  let url: URL;
  try {
    url = new URL(text.replace(/[).,;:!?]+$/, "")); // some messengers include the punctuation after a link
  } catch {
    return null;
  }
  const trim = (path: string) => path.replace(/^\/+|(?<!\/)\/+$/g, "");
  if (url.protocol === SCHEME) {
    if (url.host === "share") return null;
    return { path: trim(`${url.host}${url.pathname}`), query: url.searchParams };
  }
  const site = (host: string) => host.replace(/^www\./, "");
  if (site(url.host) !== site(new URL(serverUrl(settings.appSite)).host)) return null;
  return { path: trim(url.pathname), query: url.searchParams };
}
