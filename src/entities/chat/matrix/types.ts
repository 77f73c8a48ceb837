import type { MatrixCall, MatrixEvent, Room, RoomMember, SyncState } from "matrix-js-sdk";
import type { LinkPreview } from "#entities/chat/types";

/** "PREPARED", "SYNCING", "ERROR", "RECONNECTING", "STOPPED" or "CATCHUP". */
export type SyncStateName = `${SyncState}`;

/** Handlers for the client's events. Those marked "early" are called even before the first sync is complete. */
export interface MatrixEventHandlers {
  /** Early. */
  onSync(state: SyncStateName): void;
  /** For new events of a room, including those of the account itself. */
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
  /** Early. The room's members or their rights have changed. */
  onRoomRules(roomId: string): void;
  onRoomAccountData(event: MatrixEvent, room: Room): void;
  onAccountData(event: MatrixEvent): void;
  /** A member published a group key. */
  onEncryptionKeyArrived(roomId: string): void;
  /** The sync left a gap before the room's newest events, which has to be filled. */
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
