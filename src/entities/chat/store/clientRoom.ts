/** Functions that read the Matrix client's rooms and events. */
import type { IContent, IEvent, MatrixEvent, Room, RoomMember, RoomState, RoomStateEvent } from "matrix-js-sdk";
import { WITHOUT_TRACE } from "#entities/chat/db/index";
import type { MatrixKit } from "#entities/chat/matrix/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { accountHexId } from "#entities/chat/identifiers";

/** An event as the server sent it. */
export type RawEvent = Partial<IEvent>;

export const rawEventOf = (event: MatrixEvent): RawEvent => event.event;

/** The newest edit of a message. Servers bundle it with the message in fetched events, and in those after a gap. */
export function latestEditOf({ sender, unsigned }: RawEvent): RawEvent | undefined {
  const edit: RawEvent | undefined = unsigned?.["m.relations"]?.["m.replace"];
  return edit?.content && edit.sender === sender ? edit : undefined;
}

/** Whether the sender has deleted the message so that nothing is shown in its place. */
export const isRemovedWithoutTrace = ({ sender, unsigned }: RawEvent): boolean =>
  unsigned?.redacted_because?.content?.reason === WITHOUT_TRACE && unsigned.redacted_because.sender === sender;

/** The newest part of the room's history without a gap, oldest event first. */
export const liveTimelineEvents = (room: Room): MatrixEvent[] => room.getLiveTimeline().getEvents();

/** The time of the client's newest event in the room, or 0. */
export const newestTimeIn = (room: Room | null): number => (room && liveTimelineEvents(room).at(-1)?.getTs()) ?? 0;

export function stateContent(room: Room, type: string, stateKey = ""): IContent | undefined {
  return room.currentState.getStateEvents(type, stateKey)?.getContent();
}

export function readHistoryVisibility(room: Room): string | null {
  const visibility = stateContent(room, "m.room.history_visibility")?.history_visibility;
  return typeof visibility === "string" ? visibility : null;
}

/** Undefined if the client has only an invitation to the room. */
export const createdAt = (room: Room): number | undefined =>
  room.currentState.getStateEvents("m.room.create", "")?.getTs();

const isSpace = (room: Room): boolean => stateContent(room, "m.room.create")?.type === "m.space";

/** Whether the account is in the room or invited to it. */
export const isListed = (room: Room): boolean => ["join", "invite"].includes(room.getMyMembership()) && !isSpace(room);

export interface RoomMembers {
  all: RoomMember[];
  /** Hex names. */
  joined: string[];
  invited: string[];
  /** Chain addresses, also of former members. Without users who have no account of the platform. */
  addresses: string[];
}

/** Letters and digits only, as in every chain address. */
export const isAlphanumeric = (text: string): boolean => /^[a-z0-9]+$/i.test(text);

const memberCache = new WeakMap<RoomState, RoomMembers>();
const MEMBERS_CHANGED = "RoomState.members" as RoomStateEvent.Members;

/** Cached until a membership changes, since a large group must not be read again for each of its messages. */
export function membersOf({ currentState }: Room): RoomMembers {
  let members = memberCache.get(currentState);
  if (!members) {
    const all = currentState.getMembers();
    const withMembership = (membership: string) =>
      all.filter((member) => member.membership === membership).map((member) => accountHexId(member.userId));
    members = {
      all,
      joined: withMembership("join"),
      invited: withMembership("invite"),
      addresses: all.map((member) => addressFromMatrixId(member.userId)).filter(isAlphanumeric),
    };
    memberCache.set(currentState, members);
    currentState.once(MEMBERS_CHANGED, () => memberCache.delete(currentState));
  }
  return members;
}

/** False if a third person has ever been in the room: then it is shown as a group, with the names of the senders. */
export const isBetweenTwo = (room: Room, matrixKit: MatrixKit): boolean =>
  matrixKit.isTetatetChat(room) && membersOf(room).all.length <= 2;
