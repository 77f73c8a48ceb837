/** Push rules decide which events notify a user. Those also count as unread. */
import { badRequest, notFound } from "./errors.ts";
import { stateEvent, type Content, type Room, type RoomEvent } from "./room.ts";
import { mentionLevel, userLevel } from "./rules.ts";
import type { User } from "./store.ts";

interface Condition {
  kind: string;
  key?: string;
  pattern?: string;
  value?: unknown;
  is?: string;
}

type Action = string | { set_tweak: string; value?: unknown };

interface PushRule {
  rule_id: string;
  default: boolean;
  enabled: boolean;
  actions: Action[];
  conditions?: Condition[];
  pattern?: string;
}

const kinds = ["override", "content", "room", "sender", "underride"] as const;
type Kind = (typeof kinds)[number];
export type PushRules = Record<Kind, PushRule[]>;

const match = (key: string, pattern: string): Condition => ({ kind: "event_match", key, pattern });
const silent: Action[] = ["notify", { set_tweak: "highlight", value: false }];
const sound = (value: string): Action[] => ["notify", { set_tweak: "sound", value }];
const mention: Action[] = ["notify", { set_tweak: "highlight" }, { set_tweak: "sound", value: "default" }];

const rule = (rule_id: string, conditions: Condition[], actions: Action[] = []): PushRule => ({
  rule_id: `.m.rule.${rule_id}`,
  default: true,
  enabled: true,
  conditions,
  actions,
});

/** The rules that every Matrix account starts with. */
export function defaultPushRules(userId: string): PushRules {
  const localPart = userId.slice(1).split(":")[0];
  const mayMentionRoom = { kind: "sender_notification_permission", key: "room" };
  const ofTwo = { kind: "room_member_count", is: "2" };
  const mentions = "content.m\\.mentions";
  return {
    override: [
      { ...rule("master", []), enabled: false },
      rule("suppress_notices", [match("content.msgtype", "m.notice")]),
      rule(
        "invite_for_me",
        [match("type", "m.room.member"), match("content.membership", "invite"), match("state_key", userId)],
        sound("default"),
      ),
      rule("member_event", [match("type", "m.room.member")]),
      rule(
        "is_user_mention",
        [{ kind: "event_property_contains", key: `${mentions}.user_ids`, value: userId }],
        mention,
      ),
      rule("contains_display_name", [{ kind: "contains_display_name" }], mention),
      rule(
        "is_room_mention",
        [{ kind: "event_property_is", key: `${mentions}.room`, value: true }, mayMentionRoom],
        mention.slice(0, 2),
      ),
      rule("roomnotif", [mayMentionRoom, match("content.body", "@room")], mention.slice(0, 2)),
      rule("tombstone", [match("type", "m.room.tombstone"), match("state_key", "")], mention.slice(0, 2)),
      rule("reaction", [match("type", "m.reaction")]),
      rule("room.server_acl", [match("type", "m.room.server_acl"), match("state_key", "")]),
      rule("suppress_edits", [
        { kind: "event_property_is", key: "content.m\\.relates_to.rel_type", value: "m.replace" },
      ]),
    ],
    content: [
      {
        rule_id: ".m.rule.contains_user_name",
        default: true,
        enabled: true,
        pattern: localPart,
        actions: mention,
      },
    ],
    room: [],
    sender: [],
    underride: [
      rule("call", [match("type", "m.call.invite")], sound("ring")),
      rule("encrypted_room_one_to_one", [match("type", "m.room.encrypted"), ofTwo], sound("default")),
      rule("room_one_to_one", [match("type", "m.room.message"), ofTwo], sound("default")),
      rule("message", [match("type", "m.room.message")], silent),
      rule("encrypted", [match("type", "m.room.encrypted")], silent),
    ],
  };
}

/** The rules in the format for clients. Newer servers no longer have the action "dont_notify". */
export function shownPushRules(user: User, dropDontNotify: boolean) {
  const shown = (rules: PushRule[]) =>
    rules.map((one) => ({
      ...one,
      actions: dropDontNotify ? one.actions.filter((action) => action !== "dont_notify") : one.actions,
    }));
  return { global: Object.fromEntries(kinds.map((kind) => [kind, shown(user.pushRules[kind])])) };
}

export function findPushRule(user: User, kind: string, ruleId: string) {
  const found = user.pushRules[kind as Kind]?.find((one) => one.rule_id === ruleId);
  if (!found) throw notFound("Not found");
  return found;
}

export function putPushRule(user: User, kind: string, ruleId: string, body: Content) {
  const rules = user.pushRules[kind as Kind];
  if (!rules) throw badRequest("M_UNKNOWN", `Unknown template: ${kind}`);
  const { actions, conditions, pattern } = body as Partial<PushRule>;
  if (!Array.isArray(actions)) throw badRequest("M_UNKNOWN", "No actions found");
  const values = { actions, ...(conditions && { conditions }), ...(pattern && { pattern }) };
  const old = rules.find((one) => one.rule_id === ruleId);
  if (old) Object.assign(old, values);
  else rules.unshift({ rule_id: ruleId, default: false, enabled: true, ...values });
}

export function deletePushRule(user: User, kind: string, ruleId: string) {
  const rules = user.pushRules[kind as Kind];
  rules.splice(rules.indexOf(findPushRule(user, kind, ruleId)), 1);
}

/** Counts an event as unread if the member's push rules notify. Returns whether they do. */
export function countUnread(user: User, room: Room, event: RoomEvent): boolean {
  const actions = firstMatch(user, room, event)?.actions ?? [];
  if (!actions.includes("notify")) return false;
  const highlight = actions.some(
    (action) => typeof action === "object" && action.set_tweak === "highlight" && action.value !== false,
  );
  const unread = user.unread.get(room.id) ?? [];
  unread.push({ position: event.position, highlight });
  user.unread.set(room.id, unread);
  return true;
}

function firstMatch(user: User, room: Room, event: RoomEvent) {
  for (const kind of kinds)
    for (const one of user.pushRules[kind]) if (one.enabled && applies(kind, one, user, room, event)) return one;
  return undefined;
}

function applies(kind: Kind, one: PushRule, user: User, room: Room, event: RoomEvent) {
  if (kind === "room") return one.rule_id === event.room_id;
  if (kind === "sender") return one.rule_id === event.sender;
  if (kind === "content") return containsWord(event.content.body, one.pattern ?? "");
  return (one.conditions ?? []).every((condition) => holds(condition, user, room, event));
}

function holds({ kind, key = "", pattern = "", value, is }: Condition, user: User, room: Room, event: RoomEvent) {
  switch (kind) {
    case "event_match":
      return key === "content.body"
        ? containsWord(event.content.body, pattern)
        : matchesGlob(property(event, key), pattern);
    case "event_property_is":
      return property(event, key) === value;
    case "event_property_contains":
      return [property(event, key)].flat().includes(value);
    case "room_member_count":
      return `${room.joined.size}` === is;
    case "contains_display_name": {
      const name = stateEvent(room, "m.room.member", user.id)?.content.displayname;
      return typeof name === "string" && containsWord(event.content.body, name);
    }
    case "sender_notification_permission":
      return userLevel(room, event.sender) >= mentionLevel(room);
    default:
      return false;
  }
}

/** Reads a field by its path. A dot within a name is escaped as "\.". */
function property(event: RoomEvent, path: string): unknown {
  const names = path.split(/(?<!\\)\./).map((name) => name.replaceAll("\\.", "."));
  return names.reduce<unknown>((value, name) => (value as Content | undefined)?.[name], event);
}

const escape = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");

function matchesGlob(value: unknown, glob: string) {
  const pattern = escape(glob).replaceAll("\\*", ".*").replaceAll("\\?", ".");
  return typeof value === "string" && new RegExp(`^${pattern}$`, "is").test(value);
}

const containsWord = (text: unknown, word: string) =>
  typeof text === "string" && word !== "" && new RegExp(`(^|\\W)${escape(word)}(\\W|$)`, "i").test(text);
