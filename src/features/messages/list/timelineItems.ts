/** Builds the items of the list: messages, day labels, and a line above the messages that were unread when the chat was opened. */
import { isGroupedWithPrevious } from "#entities/chat/db/index";
import type { DisplayMessage } from "#entities/chat/types";
import { isSameDay } from "#shared/lib/text/format";
import { isFromBeforeJoining, isSystemLine } from "../bubble/index";
import type { MessageItem } from "../row/index";

export interface Unread {
  /** The time of the first unread message. */
  timestamp: number;
  count: number;
}

export type ListItem =
  | { kind: "day"; key: string; timestamp: number }
  | { kind: "unread"; key: string; count: number }
  | { kind: "system"; key: string; message: DisplayMessage }
  /** Stands for all unreadable messages from before joining, in place of the last one. */
  | { kind: "before"; key: string; message: DisplayMessage }
  | ({ kind: "message"; key: string } & MessageItem);

interface Context {
  isGroup: boolean;
  /** Whether messages that closely follow each other form a run. */
  hasRuns: boolean;
  ownAddress: string;
  joinedAt?: number;
  unread?: Unread;
}

export const keyOf = ({ _key, id }: DisplayMessage) => _key ?? id;

/** Empty messages have no row. */
const isShown = (message: DisplayMessage) =>
  message.deleted ||
  message.content ||
  message.fileInfo ||
  message.pollInfo ||
  message.callInfo ||
  message.transferInfo ||
  message.type === "system" ||
  message.decryptionStatus;

export function timelineItems(all: readonly DisplayMessage[], context: Context): ListItem[] {
  const { isGroup, hasRuns, ownAddress, joinedAt, unread } = context;
  const lastFromBefore = all.findLast((one) => isFromBeforeJoining(one, joinedAt));
  const messages = all.filter((one) => one === lastFromBefore || (isShown(one) && !isFromBeforeJoining(one, joinedAt)));
  const hasBubble = (one: DisplayMessage) => one !== lastFromBefore && !isSystemLine(one);
  const isFirstOfDay = (i: number) => !i || !isSameDay(messages[i - 1].timestamp, messages[i].timestamp);
  // only if the first unread message is loaded
  const unreadLineAt =
    unread && all[0]?.timestamp <= unread.timestamp
      ? messages.findIndex((one) => one.timestamp >= unread.timestamp && one.senderId !== ownAddress && hasBubble(one))
      : -1;
  const joinsPrevious = (i: number) =>
    hasRuns &&
    i !== unreadLineAt &&
    !!messages[i] &&
    !isFirstOfDay(i) &&
    ![messages[i - 1], messages[i]].includes(lastFromBefore!) &&
    isGroupedWithPrevious(messages[i - 1], messages[i]);

  function itemOf(message: DisplayMessage, i: number): ListItem {
    const key = keyOf(message);
    if (message === lastFromBefore) return { kind: "before", key: "before", message };
    if (isSystemLine(message)) return { kind: "system", key, message };
    return { kind: "message", key, message, isGroup, startsRun: !joinsPrevious(i), endsRun: !joinsPrevious(i + 1) };
  }

  const items: ListItem[] = [];
  messages.forEach((message, i) => {
    if (i === unreadLineAt) items.push({ kind: "unread", key: "unread", count: unread!.count });
    if (isFirstOfDay(i)) items.push({ kind: "day", key: `day ${keyOf(message)}`, timestamp: message.timestamp });
    items.push(itemOf(message, i));
  });
  return items;
}

const isSame = (a: ListItem, b: ListItem) =>
  Object.entries(a).every(([name, value]) => (b as unknown as Record<string, unknown>)[name] === value);

/** Keeps the objects of unchanged items, so that their rows are not rendered again. */
export function keepItems(items: ListItem[], previous: ListItem[] = []): ListItem[] {
  const known = new Map(previous.map((item) => [item.key, item]));
  const kept = items.map((item) => {
    const earlier = known.get(item.key);
    return earlier && isSame(item, earlier) ? earlier : item;
  });
  return kept.length === previous.length && kept.every((item, i) => item === previous[i]) ? previous : kept;
}
