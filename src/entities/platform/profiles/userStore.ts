import { defineStore } from "pinia";
import { onScopeDispose, shallowRef, triggerRef } from "vue";
import { loadPlatform } from "#entities/platform/index";
import { MAX_NAME_LENGTH } from "#entities/platform/maxNameLength";
import { sleep } from "#shared/lib/async/timeout";
import { Timers } from "#shared/lib/async/timers";
import { InflightDeduper } from "./inflightDeduper";
import { ProfileBatchLoader } from "./profileBatchLoader";
import {
  forgetStoredProfiles,
  isEmptyProfile,
  isStaleProfile,
  mergeProfile,
  PROFILE_TTL_MS,
  readStoredProfiles,
  storeProfiles,
  type UserProfile,
} from "./userProfile";

const REVALIDATION_CHUNK = 10;
const REVALIDATION_LIMIT = 50;
/**
 * Who has no profile is not asked for again with every message, but who has just registered has one with the next block, and a
 * node that starts anew knows nobody for a moment: each is asked for once more by itself.
 */
const ABSENT_FOR_MS = 60_000;
/** The nodes may fail for a moment, and whoever shows a name asks but once. */
const ASK_AGAIN_MS = 10_000;

/** Profiles by address. The map changes in place; whoever shows it is told, once for many changes. */
export const useUserStore = defineStore("user", () => {
  const users = shallowRef(readStoredProfiles());
  const timers = new Timers();
  let inflight = new InflightDeduper();
  const loader = new ProfileBatchLoader(loadUsersBatch, announce);
  /** The views do not know yet. */
  let isChanged = false;
  const toRevalidate = new Set<string>();
  const toAskAgain = new Set<string>();
  /** Address to the time when the chain had no profile of it, since the page began: the device's clock may be put right. */
  const absentSince = new Map<string, number>();

  /** The chain was asked, and nobody has published a profile there. */
  const hasNone = (address: string) => !users.value.has(address) && absentSince.has(address);

  const isMissing = (address: string) =>
    !!address &&
    !users.value.has(address) &&
    performance.now() - (absentSince.get(address) ?? -Infinity) > ABSENT_FOR_MS;

  const writeSoon = () => timers.start("write", 500, () => storeProfiles(users.value));

  /** Lists ask again after each announcement: without a change there is none, or who has no profile would keep them busy for ever. */
  function announce(): void {
    if (isChanged) triggerRef(users);
    isChanged = false;
  }

  function changedByLoad(): void {
    isChanged = true;
    if (!loader.isFlushing && !timers.isRunning("announce")) timers.start("announce", 100, announce);
    writeSoon();
  }

  /** Keeps, replaces or, for an empty profile, removes; tells whether anything changed. */
  function put(address: string, profile: UserProfile): boolean {
    if (isEmptyProfile(profile)) return users.value.delete(address);
    // who edits a profile knows nothing of the reputation
    const reputation = profile.reputation ?? users.value.get(address)?.reputation;
    users.value.set(address, { ...profile, name: profile.name.slice(0, MAX_NAME_LENGTH), reputation });
    return true;
  }

  async function load(addresses: string[], options?: { update: boolean }): Promise<void> {
    const askedFor = users.value;
    const service = await loadPlatform();
    await service.initApi();
    await service.loadUsersInfo(addresses, options);
    if (users.value !== askedFor) return; // signed out meanwhile
    const newlyAbsent: string[] = [];
    const changes = addresses.map((address) => {
      const loaded = service.getUserData(address);
      const isNewlyAbsent = isEmptyProfile(loaded) && !absentSince.has(address);
      if (isEmptyProfile(loaded)) absentSince.set(address, performance.now());
      if (isNewlyAbsent) newlyAbsent.push(address);
      const known = users.value.get(address);
      if (loaded) return put(address, mergeProfile(address, known, loaded)) || isNewlyAbsent;
      return (known?.unconfirmed && users.value.delete(address)) || isNewlyAbsent; // the proxies differ about the name by now
    });
    if (changes.includes(true)) changedByLoad();
    if (!newlyAbsent.length) return;
    const askOnceMore = () => void loadUsersBatch(newlyAbsent); // the loader is for names that somebody waits for
    timers.start(`absent ${newlyAbsent[0]}`, ABSENT_FOR_MS + 1000, askOnceMore);
  }

  async function reloadInChunks(addresses: string[], pauseMs: number, label: string): Promise<void> {
    const askedFor = users.value;
    for (let start = 0; start < addresses.length; start += REVALIDATION_CHUNK) {
      if (start) await sleep(pauseMs);
      if (users.value !== askedFor) return; // signed out meanwhile
      await load(addresses.slice(start, start + REVALIDATION_CHUNK), { update: true }).catch((error: unknown) =>
        console.warn(`[UserStore] ${label} failed:`, error),
      );
    }
  }

  /** Old profiles are shown as they are and asked for again behind the scenes. */
  function revalidate(addresses: string[]): void {
    for (const address of addresses) if (toRevalidate.size < REVALIDATION_LIMIT) toRevalidate.add(address);
    if (!toRevalidate.size || timers.isRunning("revalidate")) return;
    timers.start("revalidate", 200, () => {
      const queued = [...toRevalidate];
      toRevalidate.clear();
      void reloadInChunks(queued, 500, "background profile revalidation");
    });
  }

  function refreshStaleUsers(): void {
    const stale = [...users.value.values()].filter(isStaleProfile).map((profile) => profile.address);
    void reloadInChunks(stale, 1000, "refreshStaleUsers");
  }

  const getUser = (address: string): UserProfile | undefined => users.value.get(address);

  function setUser(address: string, profile: UserProfile): void {
    if (!put(address, profile)) return;
    triggerRef(users);
    writeSoon();
  }

  function setUsers(profiles: UserProfile[]): void {
    const changes = profiles.map((profile) => put(profile.address, profile));
    if (changes.includes(true)) changedByLoad();
  }

  const enqueueProfiles = (addresses: string[]): void => loader.load(addresses);

  /** Resolves when the missing ones of these profiles are loaded, or could not be. */
  async function loadUsersBatch(addresses: string[]): Promise<void> {
    const known = addresses.map(getUser).filter((profile) => profile !== undefined);
    revalidate(known.filter(isStaleProfile).map((profile) => profile.address));
    const missing = [...new Set(addresses)].filter(isMissing);
    const askedFor = users.value;
    await inflight.dedupeBatch(missing, (keys) =>
      load(keys).catch((error: unknown) => {
        console.warn("[UserStore] loadUsersBatch failed:", error);
        if (users.value === askedFor) askAgain(keys);
      }),
    );
  }

  function askAgain(addresses: string[]): void {
    for (const address of addresses) toAskAgain.add(address);
    timers.start("ask again", ASK_AGAIN_MS, () => {
      loader.load([...toAskAgain]);
      toAskAgain.clear();
    });
  }

  async function loadUserIfMissing(address: string): Promise<void> {
    const known = getUser(address);
    if (known && isStaleProfile(known)) revalidate([address]);
    if (isMissing(address)) await inflight.dedupe(address, () => load([address]).catch(() => {}));
  }

  function cleanup(): void {
    timers.clearAll();
    loader.clear();
    toRevalidate.clear();
    toAskAgain.clear();
    absentSince.clear();
    inflight = new InflightDeduper(); // what still comes is not for the next account
    users.value = new Map();
    forgetStoredProfiles();
  }

  timers.start("first sweep", 30_000, refreshStaleUsers);
  timers.repeat("sweep", PROFILE_TTL_MS, refreshStaleUsers);
  onScopeDispose(() => timers.clearAll());

  return { users, getUser, hasNone, setUser, setUsers, enqueueProfiles, loadUsersBatch, loadUserIfMissing, cleanup };
});

export type UserStore = ReturnType<typeof useUserStore>;
