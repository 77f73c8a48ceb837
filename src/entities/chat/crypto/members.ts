import { accountHexId, matrixId } from "#shared/lib/chatIdentifiers";
import { withTimeout } from "#shared/lib/timeout";
import type { Room } from "matrix-js-sdk";
import { HCRYPTO_KEY_COUNT } from "./keyCount";
import type { CryptoSession, MemberKeys, ParticipantOrder } from "./types";

const LOAD_TIMEOUT_MS = 15_000;
/** People whose keys are missing are asked for again after this time. */
const RETRY_MS = 5_000;
/** A text waits for a silent server no more often. */
const CONFIRM_MS = 30_000;

/** What some have published in place of keys: one of them would keep everybody from writing to all others. */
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
  readers?: readonly string[];
  /** Changes with the keys. */
  revision = 0;
  /** Until it ends, loaded keys may be those that one server alone has made up. */
  comparing: Promise<unknown> = Promise.resolve();
  readonly #keys = new Map<string, MemberKeys>();
  readonly #askedAt = new Map<string, number>();
  #loading: Promise<unknown> = Promise.resolve();
  #closed = false;

  constructor(
    private readonly roomId: string,
    private readonly session: CryptoSession,
  ) {}

  /** The people for whom to encrypt: those who joined, are invited or will be in a moment. */
  present(room: Room, isDirect: boolean): string[] {
    if (this.readers) return [this.session.user!.userinfo.id, ...this.readers];
    const members = room.currentState.getStateEvents("m.room.member");
    const idsWith = (...memberships: string[]) =>
      members
        .filter((event) => memberships.includes(event.getContent().membership ?? ""))
        .map((event) => accountHexId(event.getStateKey()!));
    const awaited = this.session.helpers?.stillToInvite?.(this.roomId) ?? [];
    const present = [...new Set([...idsWith("join", "invite"), ...awaited])];
    // The other side of a conversation may have left it; whoever writes then invites them again.
    return isDirect && present.length < 2 ? idsWith("join", "invite", "leave") : present;
  }

  /** Who is or was in the room, or will be in a moment. Anybody can name readers by the hundred whom nobody knows. */
  #known(ids: string[]): string[] {
    if (!ids.length) return ids;
    const { service, helpers } = this.session;
    const state = service.getRoom(this.roomId)?.currentState;
    const expected = [...(this.readers ?? []), ...(helpers?.stillToInvite?.(this.roomId) ?? [])];
    return ids.filter((id) => state?.getStateEvents("m.room.member", matrixId(id)) || expected.includes(id));
  }

  hasKeys(id: string): boolean {
    return !!this.#keys.get(id)?.keys.length;
  }

  /** Each server names other keys, or another number, and no text has shown yet who is right. */
  isDisputed(id: string): boolean {
    return !this.hasKeys(id) && !!this.#keys.get(id)?.claims?.length;
  }

  /**
   * Those of the given people who have keys, in the order that everybody who takes part uses: by profile id, since version
   * 2; before, and between equals, by first appearance in the room. With a `claim`, as the proxy with that number has it.
   * Who has no certain place is left out, too.
   */
  participants(ids: Iterable<string>, order: ParticipantOrder, claim?: number): MemberKeys[] {
    const room = this.session.service.getRoom(this.roomId);
    const users = [...ids]
      .flatMap((id) => this.#keys.get(id) ?? [])
      .map((user) => ({ ...user, ...(claim !== undefined && user.claims?.[claim]) }))
      .filter(({ keys }) => keys.length);
    if (typeof order === "object") return users.sort((a, b) => order.indexOf(a.id) - order.indexOf(b.id));
    const appearance = new Map(users.map(({ id }) => [id, room ? firstAppearance(room, id) : 0]));
    users.sort((a, b) => appearance.get(a.id)! - appearance.get(b.id)! || 0);
    return order > 1 ? users.filter((user) => !lacksNumber(user)).sort(compareByProfileId) : users;
  }

  /**
   * Resolves when the keys of these people have been asked for. One load runs at a time, and whoever comes meanwhile finds
   * its result; a failed one leaves the known keys in use.
   */
  load(ids: Iterable<string>, { force = false, minAgeMs = RETRY_MS }: LoadOptions = {}): Promise<void> {
    const wanted = this.#known([...ids].filter((id) => /^[0-9a-f]+$/.test(id) && (force || !this.hasKeys(id))));
    if (!wanted.length) return Promise.resolve();
    const latest = Date.now() - minAgeMs;
    const load = this.#loading.then(async () => {
      const due = wanted.filter((id) => (this.#askedAt.get(id) ?? -Infinity) <= latest);
      if (due.length && !this.#closed) await this.#request(due, force);
    });
    this.#loading = load;
    return load;
  }

  /** Keys that one server alone has named are used only as long as no other answers. */
  confirm(ids: readonly string[]): Promise<void> {
    return this.load(ids.filter(this.#isUnsure), { force: true, minAgeMs: CONFIRM_MS });
  }

  #isUnsure = (id: string): boolean => {
    const { unconfirmed, isProven } = this.#keys.get(id)?.source ?? {};
    return !!unconfirmed && !isProven && this.hasKeys(id);
  };

  /**
   * A text of somebody whose keys one server alone has named tells whether they are true. One that doesn't open does so only where the keys
   * of all `others` who can read it are sure.
   */
  async judge(sender: string, others: readonly string[], hasOpened: boolean): Promise<void> {
    if (!this.#isUnsure(sender) || (!hasOpened && others.some(this.#isUnsure))) return;
    const { helpers } = this.session;
    const { keys, source } = this.#keys.get(sender)!;
    if (hasOpened) await helpers?.acceptKeys(sender, keys, source?.id);
    else await helpers?.doubtKeys?.(sender);
    const judged = hasOpened
      ? { keys, source: { ...source, isProven: true } }
      : { keys: [], claims: [{ keys, source }] };
    this.session.spreadKeys([{ id: sender, ...judged }]);
  }

  async #request(ids: string[], forceUpdate: boolean): Promise<void> {
    const { helpers } = this.session;
    if (!helpers) return;
    const askedAt = Date.now();
    for (const id of ids) this.#askedAt.set(id, askedAt);
    try {
      const users = await withTimeout(helpers.getUsersInfo(ids, { forceUpdate }), LOAD_TIMEOUT_MS, "getusersinfo");
      if (this.#closed) return;
      const loaded = users.map(withUsableKeys);
      this.#take(loaded);
      this.session.spreadKeys(loaded);
      this.comparing = Promise.all([this.comparing, this.#correct(ids)]);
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

  async #correct(ids: string[]): Promise<void> {
    try {
      this.session.spreadKeys((await this.session.helpers?.correctUsersInfo?.(ids)) ?? []);
    } catch (error) {
      console.warn("[hcrypto] keys not compared:", error);
    }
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
    const isNews = ({ id, keys, claims }: MemberKeys) =>
      (keys.length >= HCRYPTO_KEY_COUNT || claims?.length) && this.#keys.has(id);
    this.#take(users.filter(isNews).map(withUsableKeys));
  }

  /** How many different things are said of some of these people. */
  claimsAbout = (ids: readonly string[]): number =>
    Math.max(0, ...ids.map((id) => this.#keys.get(id)?.claims?.length ?? 0));

  /** A text could be read as that claim has it. What it tells of its sender stays. */
  async prove(ids: readonly string[], claim: number): Promise<void> {
    for (const id of ids) {
      const user = this.#keys.get(id);
      const proven = user?.claims?.[claim];
      if (!proven || (ids.length > 1 && user.source?.isProven)) continue;
      await this.session.helpers?.acceptKeys(id, proven.keys, proven.source?.id);
      this.session.spreadKeys([{ ...user, ...proven, source: { ...proven.source, isProven: true } }]);
    }
  }

  clear(): void {
    this.#closed = true;
    this.#keys.clear();
  }
}

const isSame = (a: MemberKeys | undefined, b: MemberKeys) =>
  a?.keys.join() === b.keys.join() && a.source?.id === b.source?.id && a.claims?.length === b.claims?.length;

const lacksNumber = ({ claims, source }: MemberKeys) => !!claims?.length && source?.id === undefined;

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
