import { accountHexId, matrixId } from "#entities/chat/identifiers";
import { withTimeout } from "#shared/lib/async/timeout";
import type { Room } from "matrix-js-sdk";
import { HCRYPTO_KEY_COUNT } from "./keyCount";
import type { CryptoSession, MemberKeys, ParticipantOrder } from "./types";

const LOAD_TIMEOUT_MS = 15_000;
/** People whose keys are missing are asked for again after this time. */
const RETRY_MS = 5_000;
/** A text waits for a silent server no more often. */
const CONFIRM_MS = 30_000;
/**
 * A text may be for people, too, whom the server lets its sender invite only later, or never: without their keys nobody could
 * read it. But a message can name people by the hundred.
 */
const MAX_STRANGERS = 50;
/** An event has no room for more keys. */
const MAX_READERS = 130;

/** What some have published in place of keys. They count as people without, and others can be written to. */
const refused = new Set<string>();
const withUsableKeys = (user: MemberKeys): MemberKeys =>
  user.keys.length < HCRYPTO_KEY_COUNT || refused.has(user.keys.join()) ? { ...user, keys: [] } : user;

interface LoadOptions {
  /** Also those whose keys are known, and past the cache of profiles. */
  force?: boolean;
  /** Leaves out whoever was asked for less than this time before the call. */
  minAgeMs?: number;
}

/** Who is in a room, and with which keys. */
export class RoomMembers {
  /** In a conversation of two, who the others are for whom to encrypt, whatever the server says of the room. */
  recipients?: readonly string[];
  /** Changes with the keys. */
  revision = 0;
  readonly #keys = new Map<string, MemberKeys>();
  readonly #askedAt = new Map<string, number>();
  readonly #strangers = new Set<string>();
  #loading: Promise<unknown> = Promise.resolve();
  #closed = false;

  constructor(
    private readonly roomId: string,
    private readonly session: CryptoSession,
  ) {}

  /** The people for whom to encrypt: those who joined, are invited or will be in a moment. */
  present(room: Room, isDirect: boolean): string[] {
    if (this.recipients) return [this.session.user!.userinfo.id, ...this.recipients];
    const members = room.currentState.getStateEvents("m.room.member");
    const idsWith = (...memberships: string[]) =>
      members
        .filter((event) => memberships.includes(event.getContent().membership ?? ""))
        .map((event) => accountHexId(event.getStateKey()!));
    const awaited = this.session.helpers?.expectedMembers?.(this.roomId) ?? [];
    // beyond the limit, invited people can read only what is written after they join; sorted, so that all devices leave
    // out the same
    const expected = [...idsWith("invite"), ...awaited].sort();
    const all = [...new Set([...idsWith("join"), ...expected])];
    const there = all.filter((id) => isDirect || !this.#isGone(id));
    const present = (there.length > 1 ? there : all).slice(0, MAX_READERS);
    // The other side of a conversation may have left it; whoever writes then invites them again.
    return isDirect && present.length < 2 ? idsWith("join", "invite", "leave") : present;
  }

  /** Who is or was in the room, or will be in a moment; and a few others. */
  #toLookUp(ids: string[]): string[] {
    if (!ids.length) return ids;
    const { service, helpers } = this.session;
    const state = service.getRoom(this.roomId)?.currentState;
    const expected = [...(this.recipients ?? []), ...(helpers?.expectedMembers?.(this.roomId) ?? [])];
    return ids.filter((id) => {
      if (state?.getStateEvents("m.room.member", matrixId(id)) || expected.includes(id)) return true;
      if (this.#strangers.size < MAX_STRANGERS) this.#strangers.add(id);
      return this.#strangers.has(id);
    });
  }

  /** A deleted account: new devices can't learn its keys, and could open nothing that is sealed for it, too. */
  #isGone(id: string): boolean {
    return !!this.#keys.get(id)?.source?.deleted && id !== this.session.user?.userinfo.id;
  }

  hasKeys(id: string): boolean {
    return !!this.#keys.get(id)?.keys.length;
  }

  /**
   * Those whose missing keys hold up what is written in a room. Somebody who is only invited and has published none may never come:
   * the others don't wait, if there are any.
   */
  holdingUp(room: Room, ids: readonly string[]): string[] {
    const missing = ids.filter((id) => !this.hasKeys(id));
    if (this.recipients || ids.length - missing.length < 2) return missing;
    const isMember = (id: string) =>
      room.currentState.getStateEvents("m.room.member", matrixId(id))?.getContent().membership === "join";
    const hasNone = (id: string) => {
      const { source } = this.#keys.get(id) ?? {};
      return source?.k !== undefined && !source.unconfirmed;
    };
    return missing.filter((id) => isMember(id) || !hasNone(id));
  }

  /** Each server names other keys. */
  isDisputed(id: string): boolean {
    const { source } = this.#keys.get(id) ?? {};
    return !this.hasKeys(id) && !!source && source.k === undefined;
  }

  /**
   * Those of the given people who have keys, in the order that everybody who takes part uses: as the text tells it, or
   * by profile id, since version 2; before, and between equals, by first appearance in the room.
   */
  participants(ids: Iterable<string>, order: ParticipantOrder): MemberKeys[] {
    const room = this.session.service.getRoom(this.roomId);
    const users = [...ids].flatMap((id) => this.#keys.get(id) ?? []).filter(({ keys }) => keys.length);
    if (typeof order === "object") return users.sort((a, b) => order.indexOf(a.id) - order.indexOf(b.id));
    const appearance = new Map(users.map(({ id }) => [id, room ? firstAppearance(room, id) : 0]));
    users.sort((a, b) => appearance.get(a.id)! - appearance.get(b.id)! || 0);
    return order > 1 ? users.sort(compareByProfileId) : users;
  }

  /**
   * Resolves when the keys of these people have been asked for. One load runs at a time, and whoever comes meanwhile finds
   * its result; a failed one leaves the known keys in use.
   */
  load(ids: Iterable<string>, { force = false, minAgeMs = RETRY_MS }: LoadOptions = {}): Promise<void> {
    const wanted = this.#toLookUp([...ids].filter((id) => /^[0-9a-f]+$/.test(id) && (force || !this.hasKeys(id))));
    if (!wanted.length) return Promise.resolve();
    const latest = Date.now() - minAgeMs;
    const load = this.#loading.then(async () => {
      const due = wanted.filter((id) => (this.#askedAt.get(id) ?? -Infinity) <= latest);
      if (due.length && !this.#closed) await this.#request(due, force);
    });
    this.#loading = load;
    return load;
  }

  /** Keys that one server alone has named, and nobody has signed, are used only as long as no other answers. */
  confirm(ids: readonly string[]): Promise<void> {
    const isUnsure = (id: string) => {
      const { unconfirmed, isSigned } = this.#keys.get(id)?.source ?? {};
      return !!unconfirmed && !isSigned;
    };
    return this.load(ids.filter(isUnsure), { force: true, minAgeMs: CONFIRM_MS });
  }

  async #request(ids: string[], forceUpdate: boolean): Promise<void> {
    const { helpers } = this.session;
    if (!helpers) return;
    const askedAt = Date.now();
    for (const id of ids) this.#askedAt.set(id, askedAt);
    try {
      const users = await withTimeout(helpers.getUsersInfo(ids, { forceUpdate }), LOAD_TIMEOUT_MS, "getusersinfo");
      if (this.#closed) return;
      // who had no keys may have published some since that was stored
      const isStale = ({ keys, source }: MemberKeys) => !forceUpdate && !keys.length && source?.k === "";
      const stale = users.filter(isStale).map(({ id }) => id);
      if (stale.length) void this.#request(stale, true);
      const loaded = users.filter((user) => !isStale(user)).map(withUsableKeys);
      this.#take(loaded);
      this.session.spreadKeys(loaded);
    } catch (error) {
      console.warn("[hcrypto] getusersinfo timed out/failed:", error);
    }
  }

  /** From now on, the person counts as without keys. */
  refuseKeys(id: string): void {
    const user = this.#keys.get(id);
    if (!user) return;
    refused.add(user.keys.join());
    this.#take([withUsableKeys(user)]);
  }

  #take(users: readonly MemberKeys[]): void {
    const isNews = users.some((user) => !isSame(this.#keys.get(user.id), user));
    for (const user of users) this.#keys.set(user.id, user);
    if (!isNews) return;
    this.revision++;
    this.session.onKeysLoaded?.(this.roomId);
  }

  /** What another room has learnt of people who are known here. */
  update(users: readonly MemberKeys[]): void {
    const isNews = ({ id, keys }: MemberKeys) => keys.length >= HCRYPTO_KEY_COUNT && this.#keys.has(id);
    this.#take(users.filter(isNews).map(withUsableKeys));
  }

  clear(): void {
    this.#closed = true;
    this.#keys.clear();
  }
}

const isSame = (a: MemberKeys | undefined, b: MemberKeys) =>
  a?.keys.join() === b.keys.join() && a.source?.id === b.source?.id;

function compareByProfileId(a: MemberKeys, b: MemberKeys): number {
  const [x, y] = [a, b].map((user) => user.source?.id as string | number | undefined);
  if (x == null || y == null) return Number(x == null) - Number(y == null);
  return x < y ? -1 : Number(x > y);
}

/** The time of the person's earliest membership event in sight; somebody without one comes last. */
function firstAppearance(room: Room, id: string): number {
  const events = [room.currentState, room.oldState].map((state) => state.getStateEvents("m.room.member", matrixId(id)));
  return Math.min(...events.map((event) => event?.getTs() ?? Infinity));
}
