/** Turns state events into system messages, such as "Anna changed the group's name". */
import { addressFromMatrixId, humanizeHexIds, isNearTimestamp } from "#entities/chat/messages/index";
import type { DisplayMessage } from "#entities/chat/types";
import { createdAt, isBetweenTwo, type RawEvent } from "../clientRoom";
import { getDisplayName } from "../people/displayNames";
import type { ChatState } from "../state";

interface Change {
  template: string;
  targetAddr?: string;
  extra?: Record<string, string>;
}

const MODERATOR_LEVEL = 50;
/** The automatic name of a one-to-one room. */
const HASH_NAME = /^#?[0-9a-f]{20,}$/i;

const text = (value: unknown): string => (typeof value === "string" ? value : "");
const previousContent = (event: RawEvent) => event.unsigned?.prev_content;

/** Whether the event belongs to the creation of the room, which needs one message, not one for each setting. */
const isFromCreation = (state: ChatState, event: RawEvent, roomId: string): boolean => {
  const room = state.service.getRoom(roomId);
  const created = room && createdAt(room);
  // the time is missing while the client receives a room that the user has just joined
  return !created || isNearTimestamp(event.origin_server_ts ?? 0, created);
};

/** In a one-to-one chat, the only change worth a message is that the other person has left. */
function isNeedless(state: ChatState, event: RawEvent, roomId: string): boolean {
  const [room, matrixKit] = [state.service.getRoom(roomId), state.matrixKit.value];
  if (!room || !matrixKit || !isBetweenTwo(room, matrixKit)) return false;
  return ["invite", "join"].includes(text(event.content?.membership)) || event.sender === state.service.getUserId();
}

function membershipChange(state: ChatState, event: RawEvent, roomId: string): Change | undefined {
  const membership = event.content?.membership as string;
  const before = previousContent(event)?.membership;
  if (before === membership) return undefined; // only the name or picture of the member has changed
  if (isNeedless(state, event, roomId)) return undefined;
  const targetAddr = addressFromMatrixId(event.state_key || event.sender || "");
  const isOwn = !event.state_key || event.state_key === event.sender;
  // the first members of a room need no message, unless an earlier one says that they have left
  const isInitial =
    (membership === "invite" || (membership === "join" && isOwn)) && isFromCreation(state, event, roomId);
  if (isInitial && before !== "leave") return undefined;
  const left = before === "invite" ? "system.declined" : "system.left";
  const templates: Record<string, string> = {
    join: isOwn ? "system.joined" : "system.added",
    leave: isOwn ? left : "system.removed",
    ban: "system.banned",
    invite: "system.invited",
  };
  const isUnbanned = membership === "leave" && before === "ban"; // nobody has left
  if (isUnbanned || !Object.hasOwn(templates, membership)) return undefined;
  return { template: templates[membership], ...(!isOwn && { targetAddr }) };
}

/** Reports only the first member who became a moderator or no longer is one. */
function rankChange(state: ChatState, event: RawEvent, roomId: string): Change | undefined {
  const previous = previousContent(event);
  if (!previous || isFromCreation(state, event, roomId)) return undefined;
  const levelIn = (content: RawEvent["content"], userId: string): number => {
    const own: unknown = Object.hasOwn(content?.users ?? {}, userId) ? content!.users[userId] : content?.users_default;
    return typeof own === "number" ? own : 0;
  };
  const userIds = new Set([...Object.keys(event.content?.users ?? {}), ...Object.keys(previous.users ?? {})]);
  for (const userId of userIds) {
    const isModerator = levelIn(event.content, userId) >= MODERATOR_LEVEL;
    if (isModerator === levelIn(previous, userId) >= MODERATOR_LEVEL) continue;
    const template = isModerator ? "system.markedModerator" : "system.unmarkedModerator";
    return { template, targetAddr: addressFromMatrixId(userId) };
  }
  return undefined;
}

function changeOf(state: ChatState, event: RawEvent, roomId: string): Change | undefined {
  const { content = {} } = event;
  switch (event.type) {
    case "m.room.member":
      return membershipChange(state, event, roomId);
    case "m.room.power_levels":
      return rankChange(state, event, roomId);
    case "m.room.name": {
      const name = text(content.name);
      if (!name || HASH_NAME.test(name)) return undefined;
      const isFirst = !previousContent(event) && isFromCreation(state, event, roomId);
      return { template: isFirst ? "system.created" : "system.changedName", extra: { name } };
    }
    case "m.room.avatar":
      return isFromCreation(state, event, roomId) ? undefined : { template: "system.changedPhoto" };
    case "m.room.topic":
      return { template: text(content.topic) ? "system.setDescription" : "system.clearedDescription" };
    case "m.room.pinned_events": {
      const [pinned, before] = [content, previousContent(event)].map((one) =>
        Array.isArray(one?.pinned) ? one.pinned : [],
      );
      return pinned.every((id) => before.includes(id)) ? undefined : { template: "system.pinnedMessage" };
    }
    default:
      return undefined;
  }
}

/** A message can have the type of a state event, too. It has no state key, and changes nothing. */
export const isStateEvent = (event: RawEvent): boolean => event.state_key !== undefined;

/** Undefined for events that members need no message of. */
export function buildSystemMessage(state: ChatState, event: RawEvent, roomId: string): DisplayMessage | undefined {
  const change = isStateEvent(event) ? changeOf(state, event, roomId) : undefined;
  if (!change) return undefined;
  const senderAddr = addressFromMatrixId(event.sender ?? "");
  // the content is shown where the template can't be translated: "Anna changed name"
  const action = change.template.slice("system.".length).replace(/[A-Z]/g, " $&").toLowerCase();
  const names = [senderAddr, change.targetAddr].map((address) => address && getDisplayName(state, address));
  return {
    id: event.event_id ?? "",
    roomId,
    senderId: senderAddr,
    content: humanizeHexIds([names[0], action, names[1]].filter(Boolean).join(" ")),
    timestamp: event.origin_server_ts ?? 0,
    status: "sent",
    type: "system",
    systemMeta: { senderAddr, ...change },
  };
}
