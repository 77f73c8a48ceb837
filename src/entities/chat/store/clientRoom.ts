/** What the chat state reads from a room of the Matrix client. */
import type { IContent, IEvent, MatrixEvent, Room, RoomMember, RoomState, RoomStateEvent } from "matrix-js-sdk";
import { WITHOUT_TRACE } from "#entities/chat/db/index";
import type { MatrixKit } from "#entities/chat/matrix/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { accountHexId } from "#entities/chat/identifiers";

/** An event as the server sent it. */
export type RawEvent = Partial<IEvent>;

export const rawEventOf = (event: MatrixEvent): RawEvent => event.event;

/** The newest edit of the message, which fetched events and those after a gap carry with them. */
export function latestEditOf({ sender, unsigned }: RawEvent): RawEvent | undefined {
  const edit: RawEvent | undefined = unsigned?.["m.relations"]?.["m.replace"];
  return edit?.content && edit.sender === sender ? edit : undefined;
}

/** Taken back, and nothing is shown in its place: possible for one's own messages only. */
export const isRemovedWithoutTrace = ({ sender, unsigned }: RawEvent): boolean =>
  unsigned?.redacted_because?.content?.reason === WITHOUT_TRACE && unsigned.redacted_because.sender === sender;

/** Events of the room's newest, unbroken stretch of history, oldest first. */
export const liveTimelineEvents = (room: Room): MatrixEvent[] => room.getLiveTimeline().getEvents();

/** Of the newest event that the client has heard of. */
export const newestTimeIn = (room: Room | null): number => (room && liveTimelineEvents(room).at(-1)?.getTs()) ?? 0;

export function stateContent(room: Room, type: string, stateKey = ""): IContent | undefined {
  return room.currentState.getStateEvents(type, stateKey)?.getContent();
}

export function readHistoryVisibility(room: Room): string | null {
  const visibility = stateContent(room, "m.room.history_visibility")?.history_visibility;
  return typeof visibility === "string" ? visibility : null;
}

/** Nothing for a room that the client knows by its invitation only. */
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
  /** Chain addresses of all, former members too; users who are no account of the platform are left out. */
  addresses: string[];
}

/** Letters and digits only, as in every chain address. */
export const isAlphanumeric = (text: string): boolean => /^[a-z0-9]+$/i.test(text);

const known = new WeakMap<RoomState, RoomMembers>();
const MEMBERS_CHANGED = "RoomState.members" as RoomStateEvent.Members;

/**
 * The members of a room, the same object until a membership changes: a large group must not be gone through again for
 * each of its messages.
 */
export function membersOf({ currentState }: Room): RoomMembers {
  let members = known.get(currentState);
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
    known.set(currentState, members);
    currentState.once(MEMBERS_CHANGED, () => known.delete(currentState));
  }
  return members;
}

/** By its name or alias, and by who is in it: where a third person has been, it must say whose words are whose. */
export const isBetweenTwo = (room: Room, matrixKit: MatrixKit): boolean =>
  matrixKit.isTetatetChat(room) && membersOf(room).all.length <= 2;
