import type { MatrixCall, MatrixEvent, Room, RoomMember, SyncState } from "matrix-js-sdk";
import type { LinkPreview } from "#entities/chat/types";

/** "PREPARED", "SYNCING", "ERROR", "RECONNECTING", "STOPPED" or "CATCHUP". */
export type SyncStateName = `${SyncState}`;

/** Where the client service reports events. Slots marked "early" are called before the first sync is complete. */
export interface MatrixEventHandlers {
  /** Early. */
  onSync(state: SyncStateName): void;
  /** Only events that arrived at the live end of a room's timeline, the own ones included. */
  onTimeline(event: MatrixEvent, roomId: string): void;
  onMembership(event: MatrixEvent, member: RoomMember): void;
  /** Early. */
  onTyping(event: MatrixEvent, member: RoomMember): void;
  onReceipt(event: MatrixEvent, room: Room): void;
  onRedaction(event: MatrixEvent, room: Room): void;
  /** Early. */
  onMyMembership(room: Room, membership: string, previousMembership?: string): void;
  /** Early. */
  onIncomingCall(call: MatrixCall): void;
  onRoom(room: Room): void;
  /** Early. Who may do what in the room has changed, or who is in it. */
  onRoomRules(roomId: string): void;
  onRoomAccountData(event: MatrixEvent, room: Room): void;
  onAccountData(event: MatrixEvent): void;
  /** Early. A member published a group key. */
  onEncryptionKeyArrived(roomId: string): void;
  /** The sync left a gap before the room's newest events: what lies in it has to be fetched. */
  onTimelineReset(room: Room): void;
}

export type UrlPreview = Omit<LinkPreview, "url">;

export interface MediaUploadEndpoint {
  url: string;
  authorization: string;
}

export interface UploadProgress {
  loaded: number;
  total: number;
}
