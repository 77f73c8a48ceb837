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

interface Receiver {
  handlers: Partial<MatrixEventHandlers>;
  /** Whether the client is still the one in use. */
  isCurrent(): boolean;
  /** Whether the first sync is complete: before that, most events only repeat what the rooms already show. */
  isOpen(): boolean;
  onSync(state: SyncStateName): unknown;
  onLoggedOut(): void;
}

const RULES = new Set(["m.room.power_levels", "m.room.join_rules", "m.room.history_visibility", "m.room.member"]);

/** Passes the client's events on to the handlers that are set when they arrive. */
export function forwardClientEvents(
  client: MatrixClient,
  { handlers, isCurrent, isOpen, onSync, onLoggedOut }: Receiver,
): void {
  // When a room's timeline begins anew, as after an invitation was accepted, its members are other objects, still unheard.
  client.on(ClientEvent.Room, (newRoom) => {
    newRoom.on(RoomEvent.CurrentStateUpdated, (_room, before, state) => {
      for (const member of state.getMembers()) {
        member.typing = !!before.getMember(member.userId)?.typing; // else nothing would tell when they stop
        client.reEmitter.reEmit(member, [RoomMemberEvent.Membership, RoomMemberEvent.Typing]);
      }
    });
  });
  client.on(RoomMemberEvent.Membership, (event, member) => {
    if (isOpen()) handlers.onMembership?.(event, member);
  });
  client.on(RoomEvent.Timeline, (event, room, _toStart, _removed, data) => {
    restoreServerTime(event);
    const roomId = event.getRoomId();
    // Events loaded around an old message also join a timeline, but are no news.
    if (!isOpen() || !data.liveEvent || !roomId) return;
    const content = event.getContent();
    if (content.msgtype === "m.file") addFileDescription(content);
    handlers.onTimeline?.(event, roomId);
    // `RoomEvent.Redaction` tells only of the few events that the client still has
    if (event.isRedaction() && room) handlers.onRedaction?.(event, room);
  });
  client.on(RoomMemberEvent.Typing, (event, member) => {
    if (isCurrent()) handlers.onTyping?.(event, member);
  });
  client.on(RoomEvent.Receipt, (event, room) => {
    if (isOpen()) handlers.onReceipt?.(event, room);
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
    if (isOpen()) handlers.onRoom?.(room);
  });
  client.on(RoomEvent.AccountData, (event, room) => {
    if (isOpen()) handlers.onRoomAccountData?.(event, room);
  });
  client.on(ClientEvent.AccountData, (event) => {
    if (isOpen()) handlers.onAccountData?.(event);
  });
  client.on(RoomStateEvent.Events, (event) => {
    const roomId = event.getRoomId();
    if (!isCurrent() || !roomId) return;
    if (RULES.has(event.getType())) handlers.onRoomRules?.(roomId);
    // a new device has nothing yet that waits for keys, and would ask for those of all rooms at once
    if (event.getType() === "m.room.encryption" && isOpen()) handlers.onEncryptionKeyArrived?.(roomId);
  });
  client.on(RoomEvent.TimelineReset, (room) => {
    if (isOpen() && room) handlers.onTimelineReset?.(room);
  });
  client.on(ClientEvent.Sync, onSync);
  client.on(HttpApiEvent.SessionLoggedOut, onLoggedOut);
}

/** Texts and numbers only: where anything is nested too deep, the library can store the state of no room. */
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
