import {
  ClientEvent,
  HttpApiEvent,
  type MatrixClient,
  RoomEvent,
  RoomMemberEvent,
  RoomStateEvent,
} from "matrix-js-sdk";
import { CallEventHandlerEvent } from "matrix-js-sdk/lib/webrtc/callEventHandler.js";
import { limitInvitation } from "./callInvitations";
import { restoreServerTime } from "./serverTime";
import type { MatrixEventHandlers, SyncStateName } from "./types";

interface ForwardingOptions {
  handlers: Partial<MatrixEventHandlers>;
  /** Whether the client is still the one in use. */
  isCurrent(): boolean;
  /** Whether the first sync is complete: before that, most events only repeat the state of the rooms. */
  isSynced(): boolean;
  onSync(state: SyncStateName): unknown;
  onLoggedOut(): void;
}

const ROOM_RULE_TYPES = new Set([
  "m.room.power_levels",
  "m.room.join_rules",
  "m.room.history_visibility",
  "m.room.member",
]);

/** Passes the client's events on to the handlers that are set when they arrive. */
export function forwardClientEvents(
  client: MatrixClient,
  { handlers, isCurrent, isSynced, onSync, onLoggedOut }: ForwardingOptions,
): void {
  // A timeline reset, as after an accepted invitation, replaces the room's member objects, and with them their listeners.
  client.on(ClientEvent.Room, (newRoom) => {
    newRoom.on(RoomEvent.CurrentStateUpdated, (_room, before, state) => {
      for (const member of state.getMembers()) {
        // a new object begins with `typing` false, so the end of typing would not be reported
        member.typing = !!before.getMember(member.userId)?.typing;
        client.reEmitter.reEmit(member, [RoomMemberEvent.Membership, RoomMemberEvent.Typing]);
      }
    });
  });
  client.on(RoomMemberEvent.Membership, (event, member) => {
    if (isSynced()) handlers.onMembership?.(event, member);
  });
  client.on(RoomEvent.Timeline, (event, room, _toStart, _removed, data) => {
    restoreServerTime(event);
    const roomId = event.getRoomId();
    // Events loaded around an old message also join a timeline.
    if (!isSynced() || !data.liveEvent || !roomId) return;
    const content = event.getContent();
    if (content.msgtype === "m.file") addFileDescription(content);
    handlers.onTimeline?.(event, roomId);
    // `RoomEvent.Redaction` reports only redactions of events that the client still has
    if (event.isRedaction() && room) handlers.onRedaction?.(event, room);
  });
  client.on(RoomMemberEvent.Typing, (event, member) => {
    if (isCurrent()) handlers.onTyping?.(event, member);
  });
  client.on(RoomEvent.Receipt, (event, room) => {
    if (isSynced()) handlers.onReceipt?.(event, room);
  });
  client.on(RoomEvent.MyMembership, (room, membership, previous) => {
    if (!isCurrent()) return;
    handlers.onRoomRules?.(room.roomId);
    handlers.onMyMembership?.(room, membership, previous);
  });
  client.on(ClientEvent.ReceivedVoipEvent, (event) => limitInvitation(client, event));
  client.on(CallEventHandlerEvent.Incoming, (call) => {
    if (isCurrent()) handlers.onIncomingCall?.(call);
  });
  client.on(ClientEvent.Room, (room) => {
    if (isCurrent()) handlers.onRoomRules?.(room.roomId);
    if (isSynced()) handlers.onRoom?.(room);
  });
  client.on(RoomEvent.AccountData, (event, room) => {
    if (isSynced()) handlers.onRoomAccountData?.(event, room);
  });
  client.on(ClientEvent.AccountData, (event) => {
    if (isSynced()) handlers.onAccountData?.(event);
  });
  client.on(RoomStateEvent.Events, (event) => {
    const roomId = event.getRoomId();
    if (!isCurrent() || !roomId) return;
    if (ROOM_RULE_TYPES.has(event.getType())) handlers.onRoomRules?.(roomId);
    // during the first sync of a new device, the handler would request the keys of all rooms
    if (event.getType() === "m.room.encryption" && isSynced()) handlers.onEncryptionKeyArrived?.(roomId);
  });
  client.on(RoomEvent.TimelineReset, (room) => {
    if (isSynced() && room) handlers.onTimelineReset?.(room);
  });
  client.on(ClientEvent.Sync, onSync);
  client.on(HttpApiEvent.SessionLoggedOut, onLoggedOut);
}

/** Strings and numbers only: one deeply nested value would keep the library from storing the state of any room. */
const plainFields = (from: object) =>
  Object.fromEntries(Object.entries(from).filter(([, value]) => ["string", "number"].includes(typeof value)));

/** The body of a file message is a description in JSON. */
function addFileDescription(content: Record<string, unknown>): void {
  try {
    const description = JSON.parse(String(content.body)) as { secrets?: object };
    const { secrets } = description;
    content.pbody = { ...plainFields(description), ...(secrets && { secrets: plainFields(secrets) }) };
  } catch {
    // Other clients write a plain name.
  }
}
