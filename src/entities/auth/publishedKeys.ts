/** The account's twelve public keys on the chain: without them nobody can write to it, nor it to anybody. */
import { logInterop } from "#shared/lib/interopLog";
import { ownPublicKeys } from "./keys";
import { loadPlatform } from "#entities/platform/appInitializer";
import { PROXIES_DISAGREE } from "#entities/platform/node/witnesses";
import { carriedOver } from "./publishedProfile";
import type { RawProfile } from "#entities/platform/legacy";
import { isRegistering } from "./registration/state";
import { activeKeys, type AuthState, type KeyState } from "./state";

export type KeyRepublishResult =
  | { state: "skipped"; reason: "no-credentials" | "registration-in-progress" }
  | { state: "already-ok"; keys: number }
  | { state: "needs-funds" }
  | { state: "republished" }
  | { state: "broadcast-failed"; reason: string };

const messageOf = (error: unknown, fallback: string) =>
  error === PROXIES_DISAGREE ? error : (error instanceof Error && error.message) || fallback;

/** Finds out whether the account can be written to, and publishes its keys when it has none and can pay for it. */
export async function checkPublishedKeys(state: AuthState): Promise<void> {
  const account = activeKeys(state);
  const address = account?.address;
  if (!address || isRegistering(state, address) || state.keyState.value === "checking") return;
  state.keyState.value = "checking";
  let found: KeyState;
  try {
    const platform = await loadPlatform();
    const own = ownPublicKeys(account.privateKey).join();
    if (platform.getRawUserProfile(address)?.k === own) found = "published";
    else {
      const [profile] = await platform.loadUsersInfoRaw([address]);
      if (profile?.k === own) found = "published";
      else if (profile && profile.k === undefined) found = "unknown";
      else found = (await platform.checkUnspents(address)) ? "missing" : "missing-no-coins";
    }
  } catch (error) {
    console.warn("[auth] RPC key check failed:", error);
    found = "unknown";
  }
  if (state.address.value !== address) return;
  state.keyState.value = found;
  if (found === "missing-no-coins") logInterop("auth", "the account has no chat keys, and no coins to publish them");
  if (found === "missing") await republishKeys(state);
}

/**
 * Publishes the keys in a new profile record. It replaces the one on the chain, so everything else in that one is carried
 * over; and nothing is published when it could not be read.
 */
export async function republishKeys(state: AuthState): Promise<KeyRepublishResult> {
  const account = activeKeys(state);
  if (!account) return { state: "skipped", reason: "no-credentials" };
  if (isRegistering(state, account.address)) return { state: "skipped", reason: "registration-in-progress" };
  const platform = await loadPlatform();

  let profile: RawProfile | undefined;
  try {
    [profile] = await platform.loadUsersInfoRaw([account.address]);
  } catch (error) {
    return { state: "broadcast-failed", reason: messageOf(error, "rpc-failed") };
  }
  const keys = ownPublicKeys(account.privateKey);
  if (profile?.k === keys.join()) return { state: "already-ok", keys: keys.length };
  if (!(await platform.checkUnspents(account.address))) return { state: "needs-funds" };

  try {
    const shown = platform.getUserData(account.address);
    if (!shown?.name) throw new Error("profile has no name");
    await platform.syncNodeTime();
    const { name, about, image, site, language = "en" } = shown;
    const fields = { name, about, image, site, language, ...carriedOver(profile) };
    await platform.registerUserProfile(account.address, fields, keys);
    if (state.address.value === account.address) state.keyState.value = "published";
    return { state: "republished" };
  } catch (error) {
    console.warn("[auth] republishKeysFromUi broadcast failed:", error);
    return { state: "broadcast-failed", reason: messageOf(error, "broadcast-failed") };
  }
}
