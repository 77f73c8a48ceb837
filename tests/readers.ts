/**
 * A user with a browser, another one who writes to them, and a local network for both. From what the browser shows follows which
 * messages count as read, within two limits:
 *
 * - A message **may** count as read once it was on the screen, if only in part or for a moment, or the user scrolled past it.
 * - It **must** count as read once it was mostly on the screen for a while, or the user scrolled down past it, provided that all
 *   older ones must, too.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { inject } from "vitest";
import { matrixCredentials } from "#entities/auth/chatStart/credentials";
import { newPhrase } from "../devnet/accounts";
import { startDevnet } from "../devnet/main";
import { newProfile } from "./chromium";
import { readSettings } from "./people";
import { watchScreen } from "./screenWatch";
import { enterKey } from "./steps";

export interface Chat {
  id: string;
  name: string;
  /** Event ids of all messages in the chat, oldest first. The page may not have received the last ones yet. */
  texts: string[];
  /** Never read on any device: the chat opens at its end, and earlier messages may count as read. */
  isNew: boolean;
  /** Messages that may count as read. */
  mayBeRead: Set<string>;
  /** The number of messages that must count as read, from the oldest on. */
  minRead: number;
}

/** The highest number of messages that may count as read, from the oldest on. */
export function maxRead({ texts, mayBeRead }: Chat): number {
  const firstUnread = texts.findIndex((id) => !mayBeRead.has(id));
  return firstUnread < 0 ? texts.length : firstUnread;
}

interface ServerEvent {
  event_id: string;
  sender: string;
  type: string;
}

export async function newReader() {
  const net = await startDevnet();
  const { homeserver, platform } = net.controls;
  const url = `${net.settings.matrixHost}/_matrix/client/v3/`;
  let authorization = "";
  async function call(method: string, path: string, body?: object) {
    const answer = await fetch(url + path, { method, headers: { authorization }, body: body && JSON.stringify(body) });
    if (!answer.ok) throw new Error(`${path}: ${await answer.text()}`);
    return answer.json();
  }
  const phrase = newPhrase();
  const { username } = matrixCredentials(platform.createAccount({ secret: phrase, name: "Rita" }));
  const readerId = `@${username}:${net.settings.matrixServerName}`;
  const writer = matrixCredentials(platform.createAccount({ name: "Willem" }));
  const registered = await call("POST", "register", { ...writer, auth: { type: "m.login.dummy" } });
  authorization = `Bearer ${registered.access_token}`;

  const chats: Chat[] = [];
  /** Messages that the page has received from the server. */
  const received = new Set<string>();
  /** Messages on the screen at the moment. */
  let visible: string[] = [];

  function allowRead(ids: string[]): void {
    for (const chat of chats) {
      const newest = chat.texts.findLastIndex((id) => ids.includes(id));
      for (const id of chat.isNew ? chat.texts.slice(0, newest + 1) : ids) chat.mayBeRead.add(id);
    }
  }
  /** Allows it for these messages, and for those between them. */
  function allowReadBetween(ids: string[]): void {
    for (const { texts } of chats) {
      const [first, last] = [texts.findIndex((id) => ids.includes(id)), texts.findLastIndex((id) => ids.includes(id))];
      if (first >= 0) allowRead(texts.slice(first, last + 1).filter((id) => received.has(id)));
    }
  }
  /** Whether the page has received all messages before its newest one. Otherwise it can't know which ones precede a visible one. */
  const isGapless = ({ texts }: Chat) =>
    texts.slice(0, texts.findLastIndex((id) => received.has(id)) + 1).every((id) => received.has(id));
  function requireRead(ids: string[]): void {
    allowRead(ids);
    for (const chat of chats) {
      while (isGapless(chat) && ids.includes(chat.texts[chat.minRead])) chat.minRead++;
      if (chat.texts.some((id) => ids.includes(id))) chat.isNew = false;
    }
  }

  const profile = await newProfile({ viewport: { width: 1000, height: 600 } });
  await watchScreen(profile, {
    onReceived: (ids) => ids.forEach((id) => received.add(id)),
    onVisible: (ids) => {
      visible = ids;
      allowRead(ids);
    },
    onSeen: requireRead,
    onPassed: allowReadBetween,
  });
  const body = `globalThis.settings = ${JSON.stringify({ ...(await readSettings()), ...net.settings })}`;
  await profile.route("**/settings.js", (route) => route.fulfill({ body }));
  const page = await profile.newPage();
  await page.goto(new URL("#/login", inject("page")).href);
  await enterKey(page, phrase);
  await page.getByText("No conversations yet").waitFor();

  return {
    page,
    profile,
    homeserver,
    allowRead,
    requireRead,
    visible: () => visible,
    isReceived: (id: string) => received.has(id),
    newChat(name: string): Chat {
      const id = homeserver.fill(name, [registered.user_id, readerId], 0);
      const chat: Chat = { id, name, texts: [], isNew: true, mayBeRead: new Set(), minRead: 0 };
      chats.push(chat);
      return chat;
    },
    async write({ id, texts }: Chat, count: number): Promise<void> {
      for (let n = texts.length + 1; count > 0; n++, count--) {
        const text = `${n}. ${"Something to read. ".repeat(1 + ((n * n) % 11))}`;
        const path = `rooms/${id}/send/m.room.message/${n}`;
        texts.push((await call("PUT", path, { msgtype: "m.text", body: text })).event_id);
        await sleep(2); // no two at the same time
      }
    },
    /** How many messages are read according to the receipt. */
    async countRead(chat: Chat): Promise<number> {
      const filter = JSON.stringify({ room: { rooms: [chat.id], timeline: { limit: 10_000 } } });
      const { timeline, ephemeral } = (await call("GET", `sync?filter=${encodeURIComponent(filter)}`)).rooms.join[
        chat.id
      ];
      const events: ServerEvent[] = timeline.events;
      const receipts = ephemeral.events.find(({ type }: ServerEvent) => type === "m.receipt")?.content ?? {};
      const lastRead = Object.keys(receipts).find((id) => receipts[id]["m.read"]?.[readerId]);
      const last = events.findIndex((event) => event.event_id === lastRead);
      return events.slice(0, last + 1).filter((event) => chat.texts.includes(event.event_id)).length;
    },
    async end(): Promise<void> {
      await profile.close();
      await net.close();
    },
  };
}

export type Reader = Awaited<ReturnType<typeof newReader>>;
