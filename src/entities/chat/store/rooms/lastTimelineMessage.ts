/** What the end of a client room's timeline says about its last message, for rooms that the database does not know yet. */
import type { Room } from "matrix-js-sdk";
import { readMessageText, transferPreview } from "#entities/chat/db/index";
import { addressFromMatrixId, isVideoNote, messageTypeFromMime } from "#entities/chat/messages/index";
import { ENCRYPTED_PLACEHOLDER, type DisplayMessage, type MessageType } from "#entities/chat/types";
import { isErased, latestEditOf, liveTimelineEvents, rawEventOf, type RawEvent } from "../clientRoom";
import { isInvitationTo } from "../events/callInvitation";
import { parseFileInfo } from "../events/fileInfo";
import type { ChatState } from "../state";

const NO_ACTIVITY = new Set(["m.reaction", "m.receipt", "m.typing", "m.presence"]);

function baseMessage(event: RawEvent, roomId: string): DisplayMessage {
  return {
    id: event.event_id ?? "",
    roomId,
    senderId: addressFromMatrixId(event.sender ?? ""),
    content: "",
    timestamp: event.origin_server_ts ?? 0,
    status: "sent",
    type: "text",
  };
}

function previewOf(
  content: NonNullable<RawEvent["content"]>,
  senderId: string,
): { content: string; type: MessageType } {
  switch (content.msgtype) {
    case "m.encrypted":
      return { content: ENCRYPTED_PLACEHOLDER, type: "text" };
    case "m.file": {
      const file = parseFileInfo(content, "m.file");
      return { content: file?.name ?? "[file]", type: file ? messageTypeFromMime(file.type) : "file" };
    }
    case "m.image":
      return { content: "[photo]", type: "image" };
    case "m.audio":
      return { content: "[voice message]", type: "audio" };
    case "m.video":
      return isVideoNote(content.info)
        ? { content: "[video message]", type: "videoCircle" }
        : { content: "[video]", type: "video" };
    default: {
      const { type, content: text, transferInfo } = readMessageText(String(content.body ?? ""), senderId);
      return { type, content: transferInfo ? transferPreview(transferInfo) : text };
    }
  }
}

function messageFrom(event: RawEvent, roomId: string): DisplayMessage {
  const base = baseMessage(event, roomId);
  const isDeleted = !Object.keys(event.content ?? {}).length || !!event.unsigned?.redacted_because;
  if (isDeleted) return { ...base, deleted: true };
  return { ...base, ...previewOf(latestEditOf(event)?.content?.["m.new_content"] ?? event.content!, base.senderId) };
}

/** The record of an ended call, as if its caller had sent it. Nothing where both called at once and the other call went on. */
export function callMessageFrom(event: RawEvent, roomId: string, invitation?: RawEvent): DisplayMessage | undefined {
  const base = baseMessage(event, roomId);
  const { call_id, reason, offer_type, version, duration } = event.content ?? {};
  if (reason === "replaced") return undefined;
  const senderId = addressFromMatrixId(invitation?.sender ?? event.sender ?? "");
  const longest = invitation ? base.timestamp - (invitation.origin_server_ts ?? 0) : Infinity;
  const isVideo = offer_type === "video" || version === 1;
  const missed = reason === "invite_timeout" || (!reason && !duration); // given up before anybody answered
  const answered = isVideo ? "system.videoCall" : "system.voiceCall";
  const unanswered = isVideo ? "system.missedVideoCall" : "system.missedVoiceCall";
  return {
    ...base,
    senderId,
    type: "system",
    callInfo: {
      ...(typeof call_id === "string" && { callId: call_id }),
      callType: isVideo ? "video" : "voice",
      missed,
      duration: typeof duration === "number" ? Math.round(Math.min(duration, longest) / 1000) : 0,
    },
    systemMeta: { template: missed ? unanswered : answered, senderAddr: senderId },
  };
}

const MEMBERSHIP_TEMPLATES: Record<string, { own: string; others: string }> = {
  join: { own: "system.joined", others: "system.added" },
  leave: { own: "system.left", others: "system.removed" },
  invite: { own: "system.invited", others: "system.invited" },
};

function membershipMessageFrom(state: ChatState, event: RawEvent, roomId: string): DisplayMessage | undefined {
  const templates = MEMBERSHIP_TEMPLATES[event.content?.membership as string];
  if (!templates) return undefined;
  const base = baseMessage(event, roomId);
  const targetAddr = event.state_key ? addressFromMatrixId(event.state_key) : base.senderId;
  const isOwn = targetAddr === base.senderId;
  return {
    ...base,
    type: "system",
    content: state.memberDisplayNames.value.get(base.senderId) ?? `${base.senderId.slice(0, 8)}...`,
    systemMeta: {
      template: isOwn ? templates.own : templates.others,
      senderAddr: base.senderId,
      ...(!isOwn && { targetAddr }),
    },
  };
}

/** A new name or picture repeats the membership. */
const isProfileChange = ({ type, content, unsigned }: RawEvent): boolean =>
  type === "m.room.member" && unsigned?.prev_content?.membership === content?.membership;

export interface TimelineEnd {
  activityTime?: number;
  lastMessage?: DisplayMessage;
}

/** Goes back until both are known; a call or a change of members stands in where there is no message. */
export function readTimelineEnd(state: ChatState, room: Room): TimelineEnd {
  const events = liveTimelineEvents(room);
  let activityTime: number | undefined;
  let systemMessage: DisplayMessage | undefined;
  for (let i = events.length - 1; i >= 0; i--) {
    const event = rawEventOf(events[i]);
    if (isProfileChange(event) || isErased(event)) continue;
    const isMessage = event.type === "m.room.message";
    if (isMessage && event.content?.["m.relates_to"]?.rel_type === "m.replace") continue;
    if (!NO_ACTIVITY.has(event.type ?? "")) activityTime ??= event.origin_server_ts;
    if (isMessage) return { activityTime, lastMessage: messageFrom(event, room.roomId) };
    if (event.type === "m.call.hangup")
      systemMessage ??= callMessageFrom(event, room.roomId, events.map(rawEventOf).find(isInvitationTo(event)));
    if (event.type === "m.room.member") systemMessage ??= membershipMessageFrom(state, event, room.roomId);
  }
  return { activityTime, lastMessage: systemMessage };
}
