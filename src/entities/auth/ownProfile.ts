import { withTimeout } from "#shared/lib/async/timeout";
import { waitForRequiredTor } from "#shared/native/torChoice";
import { KeyPairFactory, type AccountKeys } from "./keys";
import { loadPlatform } from "#entities/platform/appInitializer";
import { LegacyInstanceBridge } from "#entities/platform/legacyApp";
import type { PlatformProfile } from "#entities/platform/legacy";
import { useUserStore } from "#entities/platform/profiles/index";
import { allTexts } from "#entities/platform/profileRecord";
import { activeKeys, type AuthState, type OwnProfile } from "./state";

/** Makes the platform sign requests and chain actions with this account's key. */
export function actAs({ address, privateKey }: AccountKeys): void {
  LegacyInstanceBridge.setUserAddress(address);
  LegacyInstanceBridge.setUserGetKeyPairFc(() => KeyPairFactory.create(privateKey));
}

const RETRY_MS = 15_000;
let retryTimer: ReturnType<typeof setTimeout> | undefined;

/**
 * Loads the own profile, and retries until the proxies respond and agree. Never rejects, since the chat works without a
 * profile.
 */
export async function fetchUserInfo(state: AuthState, { update = false } = {}): Promise<void> {
  clearTimeout(retryTimer);
  const account = activeKeys(state);
  if (!account) return;
  actAs(account); // a registration in this tab may have set another account
  const { address } = account;
  try {
    const platform = await loadPlatform();
    await waitForRequiredTor();
    if (state.activeAddress.value !== address) return;
    const showProfile = (profile: PlatformProfile) => {
      if (state.activeAddress.value !== address) return;
      state.userInfo.value = profile as OwnProfile;
      if (!profile.unconfirmed)
        useUserStore().setUser(address, { address, ...allTexts(profile), cachedAt: Date.now() });
    };
    await withTimeout(platform.initializeAndFetchUserData(address, showProfile, { update }), 15_000, "fetchUserInfo");
    if (state.activeAddress.value !== address) return;
    state.isPlatformUnreachable.value = false;
    state.isProfileDisputed.value = platform.people.isNameDisputed(address);
    if (!state.isProfileDisputed.value) return;
    if (state.userInfo.value?.unconfirmed) state.userInfo.value = null;
    retryTimer = setTimeout(() => void fetchUserInfo(state, { update: true }), RETRY_MS);
  } catch (error) {
    console.warn("[auth] fetchUserInfo failed:", error);
    state.isPlatformUnreachable.value = true;
    clearTimeout(retryTimer);
    retryTimer = setTimeout(() => void fetchUserInfo(state, { update }), RETRY_MS);
  }
}
