/** Makes sure that the account's twelve public keys are on the chain. Without them, it can neither receive nor send messages. */
import { logInterop } from "./interopLog";
import { ownPublicKeys } from "./keys";
import { loadPlatform } from "#entities/platform/appInitializer";
import { textsOf } from "#entities/platform/profileRecord";
import { isRegistering } from "./registration/state";
import { activeKeys, type AuthState, type KeyState } from "./state";

export type KeyRepublishResult =
  | { state: "skipped"; reason: "no-credentials" | "registration-in-progress" }
  | { state: "already-ok"; keys: number }
  | { state: "needs-funds" }
  | { state: "republished" }
  | { state: "broadcast-failed"; reason: string };

/** Checks whether the keys are published, and publishes missing ones when the account has coins for the fee. */
export async function checkPublishedKeys(state: AuthState): Promise<void> {
  const { address, keyState } = state;
  if (!address.value || isRegistering(state, address.value) || keyState.value === "checking") return;
  keyState.value = "checking";
  const result = await republishKeys(state);
  if (result.state === "needs-funds") logInterop("auth", "the account has no chat keys, and no coins to publish them");
}

/**
 * Publishes missing keys in a new profile record. The new record replaces the one on the chain and repeats its texts, so
 * these must be verified first.
 */
export async function republishKeys(state: AuthState): Promise<KeyRepublishResult> {
  const account = activeKeys(state);
  if (!account) return { state: "skipped", reason: "no-credentials" };
  const { address, privateKey } = account;
  if (isRegistering(state, address)) return { state: "skipped", reason: "registration-in-progress" };
  const keys = ownPublicKeys(privateKey);
  const hasKeys = (profile: { k?: string } | null) => profile?.k === keys.join();
  let keyState: KeyState = "unknown";
  try {
    const platform = await loadPlatform();
    const isKnown = hasKeys(platform.getRawUserProfile(address));
    const published = isKnown ? null : await platform.people.loadVerified(address);
    if (isKnown || hasKeys(published)) {
      keyState = "published";
      return { state: "already-ok", keys: keys.length };
    }
    const hasCoins = await platform.checkUnspents(address);
    keyState = hasCoins ? "missing" : "missing-no-coins";
    if (!hasCoins) return { state: "needs-funds" };
    if (!published?.n) throw new Error("profile has no name");
    await platform.syncNodeTime();
    const result = await platform.editUserData(address, textsOf(published), keys, published);
    if (!result.success) throw new Error(result.error);
    keyState = "published";
    return { state: "republished" };
  } catch (error) {
    console.warn("[auth] keys not published:", error);
    return { state: "broadcast-failed", reason: error instanceof Error ? error.message : String(error) };
  } finally {
    if (state.address.value === address) state.keyState.value = keyState;
  }
}
