import { accountHexId, matrixId } from "#entities/chat/identifiers";
import { withTimeout } from "#shared/lib/async/timeout";
import type { Room } from "matrix-js-sdk";
import { HCRYPTO_KEY_COUNT } from "./publishedKeys";
import type { CryptoSession, MemberKeys, ParticipantOrder } from "./types";

const LOAD_TIMEOUT_MS = 15_000;
/** Missing keys are requested again after this time. */
const RETRY_INTERVAL_MS = 5_000;
/** Unconfirmed keys are requested again after this time. Encryption waits for that. */
const CONFIRM_INTERVAL_MS = 30_000;
/**
 * A message may also be encrypted for people who are not in the room yet: the server limits how many its sender can
 * invite at once. Without their keys it can't be decrypted. But a message can name hundreds, so the number of such
 * requests is limited.
 */
const MAX_NON_MEMBERS = 50;
/** An event can't hold more keys. */
const MAX_RECIPIENTS = 130;

/** Published keys that are invalid. Their owners count as people without keys, and do not block messages to others. */
const invalidKeys = new Set<string>();
const withUsableKeys = (user: MemberKeys): MemberKeys =>
  user.keys.length < HCRYPTO_KEY_COUNT || invalidKeys.has(user.keys.join()) ? { ...user, keys: [] } : user;

interface LoadOptions {
  /** Loads known keys again, too, and bypasses the cache of profiles. */
  force?: boolean;
  /** Skips people whose keys were requested less than this time before the call. */
  minAgeMs?: number;
}

/** The members of a room and their keys. */
export class RoomMembers {
  /**
   * For a conversation of two: the other recipients. They replace the member list of the server, which could add
   * others.
   */
  recipients?: readonly string[];
  /** Changes with the keys. */
  revision = 0;
  readonly #keys = new Map<string, MemberKeys>();
  readonly #requestedAt = new Map<string, number>();
  readonly #nonMembers = new Set<string>();
  #loading: Promise<unknown> = Promise.resolve();
  #isClosed = false;

  constructor(
    private readonly roomId: string,
    private readonly session: CryptoSession,
  ) {}

  /** Hex names of the people for whom to encrypt: joined, invited or about to be invited. */
  recipientIds(room: Room, isDirect: boolean): string[] {
    if (this.recipients) return [this.session.user!.userinfo.id, ...this.recipients];
    const members = room.currentState.getStateEvents("m.room.member");
    const idsWith = (...memberships: string[]) =>
      members
        .filter((event) => memberships.includes(event.getContent().membership ?? ""))
        .map((event) => accountHexId(event.getStateKey()!));
    const toInvite = this.session.helpers?.expectedMembers?.(this.roomId) ?? [];
    // Sorted, so that all devices leave out the same people beyond the limit. Those left out can read what is written
    // after they join.
    const invited = [...idsWith("invite"), ...toInvite].sort();
    const all = [...new Set([...idsWith("join"), ...invited])];
    const active = all.filter((id) => isDirect || !this.#isAccountDeleted(id));
    const ids = (active.length > 1 ? active : all).slice(0, MAX_RECIPIENTS);
    // The other person may have left the conversation, and is invited again with the next message.
    return isDirect && ids.length < 2 ? idsWith("join", "invite", "leave") : ids;
  }

  /** Allows only `MAX_NON_MEMBERS` people who were never members and are not about to be invited. */
  #limitNonMembers(ids: string[]): string[] {
    if (!ids.length) return ids;
    const { service, helpers } = this.session;
    const state = service.getRoom(this.roomId)?.currentState;
    const expected = [...(this.recipients ?? []), ...(helpers?.expectedMembers?.(this.roomId) ?? [])];
    return ids.filter((id) => {
      if (state?.getStateEvents("m.room.member", matrixId(id)) || expected.includes(id)) return true;
      if (this.#nonMembers.size < MAX_NON_MEMBERS) this.#nonMembers.add(id);
      return this.#nonMembers.has(id);
    });
  }

  /**
   * New devices can't load the keys of a deleted account, and could not decrypt a message that is encrypted for it,
   * too.
   */
  #isAccountDeleted(id: string): boolean {
    return !!this.#keys.get(id)?.source?.deleted && id !== this.session.user?.userinfo.id;
  }

  hasKeys(id: string): boolean {
    return !!this.#keys.get(id)?.keys.length;
  }

  /**
   * The people whose missing keys block messages to the room. An invited person without published keys may
   * never join, and blocks messages only if nobody else could read them.
   */
  findBlocking(room: Room, ids: readonly string[]): string[] {
    const missing = ids.filter((id) => !this.hasKeys(id));
    if (this.recipients || ids.length - missing.length < 2) return missing;
    const isMember = (id: string) =>
      room.currentState.getStateEvents("m.room.member", matrixId(id))?.getContent().membership === "join";
    const hasPublishedNone = (id: string) => {
      const { source } = this.#keys.get(id) ?? {};
      return source?.k !== undefined && !source.unconfirmed;
    };
    return missing.filter((id) => isMember(id) || !hasPublishedNone(id));
  }

  /** Whether the person lacks keys because the platform's proxies disagree about them. */
  isDisputed(id: string): boolean {
    const { source } = this.#keys.get(id) ?? {};
    return !this.hasKeys(id) && !!source && source.k === undefined;
  }

  /**
   * The people who have keys, in the order that all participants of a message use: the given order of ids, or that of
   * the message's version. Version 1 sorts by first appearance in the room, later ones by profile id.
   */
  participants(ids: Iterable<string>, order: ParticipantOrder): MemberKeys[] {
    const room = this.session.service.getRoom(this.roomId);
    const users = [...ids].flatMap((id) => this.#keys.get(id) ?? []).filter(({ keys }) => keys.length);
    if (typeof order === "object") return users.sort((a, b) => order.indexOf(a.id) - order.indexOf(b.id));
    const appearance = new Map(users.map(({ id }) => [id, room ? firstAppearance(room, id) : 0]));
    users.sort((a, b) => appearance.get(a.id)! - appearance.get(b.id)! || 0); // `Infinity - Infinity` is NaN
    return order > 1 ? users.sort(compareByProfileId) : users;
  }

  /**
   * Loads missing keys. Resolves when the response has arrived, even if it is an error: then the known keys stay in
   * use. Loads run one after the other, so that a later one need not repeat the requests of an earlier one.
   */
  load(ids: Iterable<string>, { force = false, minAgeMs = RETRY_INTERVAL_MS }: LoadOptions = {}): Promise<void> {
    const wanted = this.#limitNonMembers(
      [...ids].filter((id) => /^[0-9a-f]+$/.test(id) && (force || !this.hasKeys(id))),
    );
    if (!wanted.length) return Promise.resolve();
    const latest = Date.now() - minAgeMs;
    const load = this.#loading.then(async () => {
      const due = wanted.filter((id) => (this.#requestedAt.get(id) ?? -Infinity) <= latest);
      if (due.length && !this.#isClosed) await this.#request(due, force);
    });
    this.#loading = load;
    return load;
  }

  /** Loads keys again that come from a single proxy and are not signed. */
  confirm(ids: readonly string[]): Promise<void> {
    const isUnconfirmed = (id: string) => {
      const { unconfirmed, isSigned } = this.#keys.get(id)?.source ?? {};
      return !!unconfirmed && !isSigned;
    };
    return this.load(ids.filter(isUnconfirmed), { force: true, minAgeMs: CONFIRM_INTERVAL_MS });
  }

  async #request(ids: string[], forceUpdate: boolean): Promise<void> {
    const { helpers } = this.session;
    if (!helpers) return;
    const requestedAt = Date.now();
    for (const id of ids) this.#requestedAt.set(id, requestedAt);
    try {
      const users = await withTimeout(helpers.getUsersInfo(ids, { forceUpdate }), LOAD_TIMEOUT_MS, "getusersinfo");
      if (this.#isClosed) return;
      // a cached profile without keys may be outdated
      const isStale = ({ keys, source }: MemberKeys) => !forceUpdate && !keys.length && source?.k === "";
      const stale = users.filter(isStale).map(({ id }) => id);
      if (stale.length) void this.#request(stale, true);
      const loaded = users.filter((user) => !isStale(user)).map(withUsableKeys);
      this.#setKeys(loaded);
      this.session.shareKeys(loaded);
    } catch (error) {
      console.warn("[hcrypto] getusersinfo timed out/failed:", error);
    }
  }

  /** For keys that turned out to be invalid. */
  rejectKeysOf(id: string): void {
    const user = this.#keys.get(id);
    if (!user) return;
    invalidKeys.add(user.keys.join());
    this.#setKeys([withUsableKeys(user)]);
  }

  #setKeys(users: readonly MemberKeys[]): void {
    const hasChanged = users.some((user) => !isSame(this.#keys.get(user.id), user));
    for (const user of users) this.#keys.set(user.id, user);
    if (!hasChanged) return;
    this.revision++;
    this.session.onKeysLoaded?.(this.roomId);
  }

  /** Takes over keys that were loaded for another room. */
  update(users: readonly MemberKeys[]): void {
    const isUseful = ({ id, keys }: MemberKeys) => keys.length >= HCRYPTO_KEY_COUNT && this.#keys.has(id);
    this.#setKeys(users.filter(isUseful).map(withUsableKeys));
  }

  clear(): void {
    this.#isClosed = true;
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

/** The time of the person's earliest membership event that the client has, or `Infinity`. */
function firstAppearance(room: Room, id: string): number {
  const events = [room.currentState, room.oldState].map((state) => state.getStateEvents("m.room.member", matrixId(id)));
  return Math.min(...events.map((event) => event?.getTs() ?? Infinity));
}
