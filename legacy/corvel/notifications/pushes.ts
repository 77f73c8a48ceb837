/** Handles push messages: shows them as notifications, or opens the page or chat that the user tapped on. */
import { pretry } from "#entities/platform/lib/waiting";
import { parameters } from "../../lib/index";
import type { Platform } from "../platform";
import type { AppNotification } from "../sdk/social/notifications";

export interface Push {
  data?: AppNotification;
  /** A room of the chat. */
  room_id?: string;
  /** Set if the user tapped on the notification. */
  tap?: unknown;
  /** JSON with the address of a page to open. */
  json?: string;
}

const page = globalThis as {
  cordova?: { plugins?: { notification?: { badge?: { increase(by: number): void } } } };
};

/** `isSignedIn` tells whether the account is still signed in after a wait. */
export async function receivePush(platform: Platform, push: Push, isSignedIn: () => boolean): Promise<void> {
  const { data, room_id, tap, json } = push;
  const { app, matrixchat, ws } = platform;
  await pretry(() => app.appready);
  if (!isSignedIn()) return;
  if (data) ws?.messageHandler(data);
  if (!tap) return room_id ? undefined : page.cordova?.plugins?.notification?.badge?.increase(1);
  if (room_id) {
    const core = await matrixchat.wait();
    core.goto(room_id);
    core.apptochat?.();
    return;
  }
  ws?.destroyMessages();
  const { url = "" } = json ? (JSON.parse(json) as { url?: string }) : {};
  open(platform, url.replace("/index", ""));
}

function open({ app: { nav } }: Platform, url: string): void {
  const options = { open: true, history: true, inWnd: true } as const;
  if (!url) return nav.api.go({ ...options, href: "notifications", essenseData: {} });
  if (url === "/userpage?id=wallet") return nav.api.go({ ...options, href: "wallet", essenseData: {} });
  const { s = "", commentid = "", parentid = "" } = parameters(url, true) as Record<string, string | undefined>;
  nav.api.load({
    ...options,
    href: `post?s=${encodeURIComponent(s)}`,
    essenseData: { share: s, reply: { answerid: commentid, parentid, noaction: true } },
    clbk: (_data, component) => {
      nav.wnds ??= {};
      nav.wnds.post = component;
    },
  });
}
