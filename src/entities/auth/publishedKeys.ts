/** The account's twelve public keys on the chain: without them nobody can write to it, nor it to anybody. */
import { logInterop } from "#shared/lib/interopLog";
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
      const published = await platform.people.toSign(address);
      if (published?.k === own) found = "published";
      else if (published && published.k === undefined) found = "unknown";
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

/** Publishes the keys in a new profile record, with all that stands in the one on the chain; only once that is known for sure. */
export async function republishKeys(state: AuthState): Promise<KeyRepublishResult> {
  const account = activeKeys(state);
  if (!account) return { state: "skipped", reason: "no-credentials" };
  if (isRegistering(state, account.address)) return { state: "skipped", reason: "registration-in-progress" };
  const keys = ownPublicKeys(account.privateKey);
  let failed = "rpc-failed";
  try {
    const platform = await loadPlatform();
    const published = await platform.people.toSign(account.address);
    failed = "broadcast-failed";
    if (published?.k === keys.join()) return { state: "already-ok", keys: keys.length };
    if (!(await platform.checkUnspents(account.address))) return { state: "needs-funds" };
    if (!published?.n) throw new Error("profile has no name");
    await platform.syncNodeTime();
    const result = await platform.editUserData(account.address, textsOf(published), keys, published);
    if (!result.success) throw new Error(result.error);
    if (state.address.value === account.address) state.keyState.value = "published";
    return { state: "republished" };
  } catch (error) {
    console.warn("[auth] republishKeysFromUi broadcast failed:", error);
    return { state: "broadcast-failed", reason: (error as Error | undefined)?.message || failed };
  }
}
