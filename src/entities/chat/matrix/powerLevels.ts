/**
 * The rights of a room's members. If the client doesn't know the room's power levels, the creator counts as
 * administrator and everybody else as plain member.
 */
import type { Room } from "matrix-js-sdk";
import { DEFAULT_MATRIX_HOST } from "#entities/chat/identifiers";

type MaybeRoom = Room | null | undefined;

export interface PowerLevels {
  users: Record<string, unknown>;
  usersDefault: number;
}

const CREATOR_LEVEL = 100;
const STATE_EVENT_LEVEL = 50;

function stateContent(room: MaybeRoom, type: string): Record<string, unknown> | undefined {
  return room?.currentState?.getStateEvents(type, "")?.getContent();
}

export function readPowerLevels(room: MaybeRoom): PowerLevels | null {
  if (!room?.currentState) return null;
  const { users, users_default: usersDefault } = stateContent(room, "m.room.power_levels") ?? {};
  return {
    users: (users as PowerLevels["users"] | undefined) ?? {},
    usersDefault: typeof usersDefault === "number" ? usersDefault : 0,
  };
}

export function getRoomCreator(room: MaybeRoom): string | null {
  const event = room?.currentState?.getStateEvents("m.room.create", "");
  const creator: unknown = event?.getContent().creator;
  return (typeof creator === "string" && creator) || event?.getSender() || null;
}

export const matrixIdStrictLocalPart = (userId: string): string | null => /^@([^:]+):/.exec(userId)?.[1] ?? null;

/** Whether both ids belong to the same user of our home server. Upper and lower case are the same. */
export function sameMatrixLocalPart(a?: string | null, b?: string | null): boolean {
  return !!a && !!b && isOurs(a) && a.toLowerCase() === b.toLowerCase();
}

/** All accounts are on our home server: the same name on another server is another person. */
const isOurs = (userId: string) =>
  matrixIdStrictLocalPart(userId) !== null && userId.slice(userId.indexOf(":") + 1) === DEFAULT_MATRIX_HOST;

export function powerLevelByLocalPart(room: MaybeRoom, localPart?: string | null): number {
  const levels = readPowerLevels(room);
  if (!levels || !localPart) return 0;
  const wanted = localPart.toLowerCase();
  const found = Object.entries(levels.users).flatMap(([userId, level]) =>
    typeof level === "number" && isOurs(userId) && matrixIdStrictLocalPart(userId)?.toLowerCase() === wanted
      ? [level]
      : [],
  );
  return found.length ? Math.max(...found) : levels.usersDefault;
}

export function getMemberPowerLevel(room: MaybeRoom, userId?: string | null): number {
  return knownLevel(room, userId) ?? readPowerLevels(room)?.usersDefault ?? 0;
}

/** As `getMemberPowerLevel`, but ignores the room's default level. */
export function getMemberPowerLevelExplicit(room: MaybeRoom, userId?: string | null): number {
  return knownLevel(room, userId) ?? 0;
}

function knownLevel(room: MaybeRoom, userId?: string | null): number | undefined {
  if (!room || !userId) return 0;
  const ofMember = room.getMember(userId)?.powerLevel;
  if (ofMember) return ofMember;
  const byName = powerLevelByLocalPart(room, matrixIdStrictLocalPart(userId));
  if (byName) return byName;
  return sameMatrixLocalPart(getRoomCreator(room), userId) ? CREATOR_LEVEL : ofMember;
}

/** Whether the user may change the room's state of that type, such as "m.room.topic". */
export function mayPerform(room: MaybeRoom, stateEventType: string, userId?: string | null): boolean {
  if (!room || !userId) return false;
  const known = stateContent(room, "m.room.power_levels");
  // Without power levels, the library would allow everything to everybody.
  if (known && room.currentState.maySendStateEvent(stateEventType, userId)) return true;
  const level = getMemberPowerLevel(room, userId);
  const events = known?.events as Record<string, unknown> | undefined;
  const required = [events?.[stateEventType], known?.state_default].find((value) => typeof value === "number");
  return level > 0 && level >= ((required as number | undefined) ?? STATE_EVENT_LEVEL);
}

export function getJoinRule(room: MaybeRoom): string {
  const events = room?.currentState?.getStateEvents("m.room.join_rules") ?? [];
  const rules = [stateContent(room, "m.room.join_rules"), ...events.map((event) => event.getContent())];
  const rule = rules.map((content) => content?.join_rule).find((value) => typeof value === "string" && value);
  return (rule as string | undefined) ?? "invite";
}
