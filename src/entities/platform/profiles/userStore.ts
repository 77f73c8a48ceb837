import { defineStore } from "pinia";
import { onScopeDispose, shallowRef, triggerRef } from "vue";
import { loadPlatform } from "#entities/platform/index";
import type { PlatformProfile } from "#entities/platform/legacy";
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

const REVALIDATION_CHUNK_SIZE = 10;
const MAX_REVALIDATIONS = 50;
/**
 * An address without a profile is not looked up again with every message. There is one automatic retry after this time:
 * a new account has a profile with the next block, and a node that has just started knows none for a moment.
 */
const ABSENT_RETRY_MS = 60_000;
/** Views request a name only once, so a failed request is repeated after this time. */
const FAILURE_RETRY_MS = 10_000;

/** Profiles by address. The map changes in place, and the views are notified once for many changes. */
export const useUserStore = defineStore("user", () => {
  const users = shallowRef(readStoredProfiles());
  const timers = new Timers();
  let inflight = new InflightDeduper();
  const loader = new ProfileBatchLoader(loadUsersBatch, notifyViews);
  /** There are changes that the views have not been notified of. */
  let isChanged = false;
  const toRevalidate = new Set<string>();
  const toRetry = new Set<string>();
  /**
   * Addresses without a profile, and when that was found out. In the page's own time, since the device's clock may be
   * corrected.
   */
  const absentSince = new Map<string, number>();

  /** Whether a lookup has found no profile for the address. */
  const hasNoProfile = (address: string) => !users.value.has(address) && absentSince.has(address);

  const isMissing = (address: string) =>
    !!address &&
    !users.value.has(address) &&
    performance.now() - (absentSince.get(address) ?? -Infinity) > ABSENT_RETRY_MS;

  const writeSoon = () => timers.start("write", 500, () => storeProfiles(users.value));

  /**
   * Updates the views if a profile has changed. They request missing profiles after each update, so updates without a change
   * would never end.
   */
  function notifyViews(): void {
    if (isChanged) triggerRef(users);
    isChanged = false;
  }

  function onLoaded(): void {
    isChanged = true;
    if (!loader.isFlushing && !timers.isRunning("notifyViews")) timers.start("notifyViews", 100, notifyViews);
    writeSoon();
  }

  /** Adds or replaces a profile. An empty one is removed. Returns whether anything changed. */
  function put(address: string, profile: UserProfile): boolean {
    if (isEmptyProfile(profile)) return users.value.delete(address);
    // an edited profile comes without the reputation
    const reputation = profile.reputation ?? users.value.get(address)?.reputation;
    users.value.set(address, { ...profile, name: profile.name.slice(0, MAX_NAME_LENGTH), reputation });
    return true;
  }

  /** Takes over what the chain has for the address. Returns whether anything changed. */
  function putLoaded(address: string, loaded: PlatformProfile | null): boolean {
    const known = users.value.get(address);
    if (loaded) return put(address, mergeProfile(address, known, loaded));
    return !!known?.unconfirmed && users.value.delete(address); // the proxies disagree on the name now
  }

  async function load(addresses: string[], options?: { update: boolean }): Promise<void> {
    const loadedFor = users.value;
    const service = await loadPlatform();
    await service.initApi();
    await service.loadUsersInfo(addresses, options);
    if (users.value !== loadedFor) return; // signed out meanwhile
    const newlyAbsent: string[] = [];
    let hasChanges = false;
    for (const address of addresses) {
      const loaded = service.getUserData(address);
      if (isEmptyProfile(loaded)) {
        if (!absentSince.has(address)) newlyAbsent.push(address);
        absentSince.set(address, performance.now());
      }
      if (putLoaded(address, loaded)) hasChanges = true;
    }
    if (hasChanges || newlyAbsent.length) onLoaded();
    if (!newlyAbsent.length) return;
    const retryOnce = () => void loadUsersBatch(newlyAbsent); // not through the loader, which is for visible names
    timers.start(`absent ${newlyAbsent[0]}`, ABSENT_RETRY_MS + 1000, retryOnce);
  }

  async function reloadInChunks(addresses: string[], pauseMs: number, label: string): Promise<void> {
    const loadedFor = users.value;
    for (let start = 0; start < addresses.length; start += REVALIDATION_CHUNK_SIZE) {
      if (start) await sleep(pauseMs);
      if (users.value !== loadedFor) return; // signed out meanwhile
      await load(addresses.slice(start, start + REVALIDATION_CHUNK_SIZE), { update: true }).catch((error: unknown) =>
        console.warn(`[UserStore] ${label} failed:`, error),
      );
    }
  }

  /** Reloads old profiles in the background, while they are shown as they are. */
  function revalidate(addresses: string[]): void {
    for (const address of addresses) if (toRevalidate.size < MAX_REVALIDATIONS) toRevalidate.add(address);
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

  function refreshPeriodically(): void {
    timers.start("first sweep", 30_000, refreshStaleUsers);
    timers.repeat("sweep", PROFILE_TTL_MS, refreshStaleUsers);
  }

  const getUser = (address: string): UserProfile | undefined => users.value.get(address);

  function setUser(address: string, profile: UserProfile): void {
    if (!put(address, profile)) return;
    triggerRef(users);
    writeSoon();
  }

  function setUsers(profiles: UserProfile[]): void {
    const changes = profiles.map((profile) => put(profile.address, profile));
    if (changes.includes(true)) onLoaded();
  }

  const enqueueProfiles = (addresses: string[]): void => loader.load(addresses);

  /** Resolves when the missing profiles are loaded, or have failed to load. */
  async function loadUsersBatch(addresses: string[]): Promise<void> {
    const known = addresses.map(getUser).filter((profile) => profile !== undefined);
    revalidate(known.filter(isStaleProfile).map((profile) => profile.address));
    const missing = [...new Set(addresses)].filter(isMissing);
    const loadedFor = users.value;
    await inflight.dedupeBatch(missing, (keys) =>
      load(keys).catch((error: unknown) => {
        console.warn("[UserStore] loadUsersBatch failed:", error);
        if (users.value === loadedFor) retryLater(keys);
      }),
    );
  }

  function retryLater(addresses: string[]): void {
    for (const address of addresses) toRetry.add(address);
    timers.start("ask again", FAILURE_RETRY_MS, () => {
      loader.load([...toRetry]);
      toRetry.clear();
    });
  }

  async function loadUserIfMissing(address: string): Promise<void> {
    const known = getUser(address);
    if (known && isStaleProfile(known)) revalidate([address]);
    if (isMissing(address)) await inflight.dedupe(address, () => load([address]).catch(() => {}));
  }

  function cleanup(): void {
    timers.clearAll();
    refreshPeriodically();
    loader.clear();
    toRevalidate.clear();
    toRetry.clear();
    absentSince.clear();
    inflight = new InflightDeduper(); // running requests are not for the next account
    users.value = new Map();
    forgetStoredProfiles();
  }

  refreshPeriodically();
  onScopeDispose(() => timers.clearAll());

  return {
    users,
    getUser,
    hasNoProfile,
    setUser,
    setUsers,
    enqueueProfiles,
    loadUsersBatch,
    loadUserIfMissing,
    cleanup,
  };
});

export type UserStore = ReturnType<typeof useUserStore>;
