/** A push has arrived: it becomes a notice, or leads to where it belongs. */
import { pretry } from "#entities/platform/lib/waiting";
import { parameters } from "../../lib/index";
import type { Platform } from "../platform";
import type { Notice } from "../sdk/social/notifications";

export interface Push {
  data?: Notice;
  /** Of the chat. */
  room_id?: string;
  /** The user has opened it. */
  tap?: unknown;
  /** JSON with the address of a page. */
  json?: string;
}

const page = globalThis as {
  cordova?: { plugins?: { notification?: { badge?: { increase(by: number): void } } } };
};

/** `isWanted` tells whether the account is still there. */
export async function receivePush(platform: Platform, push: Push, isWanted: () => boolean): Promise<void> {
  const { data, room_id, tap, json } = push;
  const { app, matrixchat, ws } = platform;
  await pretry(() => app.appready);
  if (!isWanted()) return;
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
  const shown = { open: true, history: true, inWnd: true } as const;
  if (!url) return nav.api.go({ ...shown, href: "notifications", essenseData: {} });
  if (url === "/userpage?id=wallet") return nav.api.go({ ...shown, href: "wallet", essenseData: {} });
  const { s = "", commentid = "", parentid = "" } = Object(parameters(url, true)) as Record<string, string | undefined>;
  nav.api.load({
    ...shown,
    href: `post?s=${encodeURIComponent(s)}`,
    essenseData: { share: s, reply: { answerid: commentid, parentid, noaction: true } },
    clbk: (_data, component) => void ((nav.wnds ??= {}).post = component),
  });
}
