/** Sign-in, logout, and switching between the accounts of this device. */
import { dropMediaCache } from "#entities/chat/media/index";
import { useChatStore } from "#entities/chat/store/index";
import { translate } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";
import { askToKeepStorage, vaultIsPersistent } from "#shared/lib/storage/vault";
import type { ChatStarter } from "./chatStart/index";
import { accountFromSecret, forgetEncryptionKeys, type AccountKeys } from "./keys";
import { actAs, fetchUserInfo } from "./ownProfile";
import { loadedPlatform, loadPlatform } from "#entities/platform/appInitializer";
import { LegacyInstanceBridge } from "#entities/platform/legacyApp";
import { clearSlot } from "./registration/slot";
import { endRegistration, isRegistering } from "./registration/state";
import { useUserStore } from "#entities/platform/profiles/index";
import { pendingLogouts, MAX_SESSIONS } from "./sessions/index";
import { activeKeys, reloadActiveAccount, type AuthState } from "./state";
import { faultOf, type SecretFault } from "./typedSecret";
import { wipeAccount, wipeSharedRecords } from "./wipeAccount";

/** `fault` says why a recovery phrase is invalid. */
export type LoginResult =
  { data: AccountKeys; error: null; fault?: undefined } | { data: null; error: string; fault?: SecretFault };

const INVALID_SECRET = "Invalid private key or mnemonic";

let lastTask: Promise<unknown> = Promise.resolve();

/** Sign-ins, switches and logouts run one after the other: at the same time they would mix two accounts. */
function runExclusive<T>(task: () => Promise<T>): Promise<T> {
  const result = lastTask.then(task);
  lastTask = result.catch(() => {});
  return result;
}

/** Makes a stored account the active one. From here on, the platform signs requests with its key. */
function activate(state: AuthState, account: AccountKeys): void {
  state.sessionManager.setActive(account.address);
  reloadActiveAccount(state);
  actAs(account);
  useChatStore()
    .hydrateLocalAliasesEarly(account.address)
    .catch((error: unknown) => console.warn("[auth] aliases not loaded:", error));
}

/** Loads the active account's profile and starts its chat, side by side. */
export function startActiveAccount(state: AuthState, chat: ChatStarter): void {
  void fetchUserInfo(state);
  void chat.start();
}

/** Signs in with a recovery phrase or a private key. The chat starts in the background. */
export async function login(state: AuthState, chat: ChatStarter, secret: string): Promise<LoginResult> {
  await loadPlatform();
  try {
    const account = accountFromSecret(secret);
    await signInLocally(state, chat, account);
    startActiveAccount(state, chat);
    return { data: account, error: null };
  } catch (error) {
    // only the name, since a library's message may contain the secret
    console.warn("[auth] sign-in refused:", error instanceof Error ? error.name : "");
    return { data: null, error: INVALID_SECRET, fault: faultOf(secret) };
  }
}

/** Warns the user when the key can't be stored for good: without another copy, the account is lost once the page closes. */
async function storeAccount(state: AuthState, { address, privateKey }: AccountKeys): Promise<void> {
  pendingLogouts.remove(address);
  await state.sessionManager.addSession(address, privateKey);
  if (!vaultIsPersistent.value) useToast().toast(translate("auth.notKept"), "error", 15_000);
}

export const signInLocally = (state: AuthState, chat: ChatStarter, account: AccountKeys): Promise<void> =>
  runExclusive(async () => {
    const isFirst = state.sessions.value.length === 0;
    await storeAccount(state, account);
    if (state.activeAddress.value !== account.address) {
      await chat.finishSending();
      await chat.stop();
    }
    activate(state, account);
    if (isFirst) void askToKeepStorage();
  });

export const switchAccount = (state: AuthState, chat: ChatStarter, address: string): Promise<void> =>
  runExclusive(() => switchTo(state, chat, address));

async function switchTo(state: AuthState, chat: ChatStarter, address: string): Promise<void> {
  if (address === state.activeAddress.value) return;
  const { sessionManager } = state;
  if (!sessionManager.getSession(address)) {
    const text = `Error: Session not found: ${address}`;
    console.error("[auth] switchAccount failed:", text);
    state.matrixError.value = text;
    return;
  }
  await chat.finishSending();
  await chat.stop();
  // another tab may have signed the account out meanwhile: then the previous one stays active
  const session = sessionManager.getSession(address) ?? sessionManager.getSession(state.activeAddress.value ?? "");
  if (!session) return;
  activate(state, session);
  startActiveAccount(state, chat);
}

export async function addAccount(
  state: AuthState,
  chat: ChatStarter,
  secret: string,
): Promise<{ error: string | null; fault?: SecretFault }> {
  await loadPlatform();
  try {
    const account = accountFromSecret(secret);
    const { address } = account;
    return await runExclusive(async () => {
      const sessions = state.sessionManager.getSessions();
      if (sessions.some((session) => session.address === address)) return { error: "Account already added" };
      if (sessions.length >= MAX_SESSIONS) return { error: `Maximum ${MAX_SESSIONS} accounts allowed` };
      await storeAccount(state, account);
      await switchTo(state, chat, address);
      return { error: null };
    });
  } catch (error) {
    console.warn("[auth] account not added:", error instanceof Error ? error.name : "");
    return { error: INVALID_SECRET, fault: faultOf(secret) };
  }
}

/** Signs the active account out and removes its data from this device. */
export const logout = (state: AuthState, chat: ChatStarter): Promise<void> =>
  runExclusive(async () => {
    const address = state.address.value;
    if (!address) return;
    pendingLogouts.add(address);
    await state.sessionManager.removeSession(address);
    clearSlot();
    await chat.finishSending();
    await finishLogout(state, chat, address);
  });

/**
 * Ends the chat of an account whose session is removed already, and wipes its data. The state changes first, so that no
 * screen shows the account as signed in meanwhile. If another account remains, its chat starts.
 */
async function finishLogout(state: AuthState, chat: ChatStarter, address: string): Promise<void> {
  const stopped = chat.stop(dropMediaCache);
  reloadActiveAccount(state);
  if (isRegistering(state, address)) endRegistration(state);
  LegacyInstanceBridge.clearGlobalUser();
  forgetEncryptionKeys();
  await stopped;
  useUserStore().cleanup();
  wipeSharedRecords();
  const isSignedInAgain = state.sessionManager.getSession(address) !== null; // by another tab
  const wiped = isSignedInAgain ? undefined : wipeAccount(address);
  const next = activeKeys(state);
  if (next) {
    activate(state, next);
    startActiveAccount(state, chat);
  }
  await wiped;
}

/** Signs an account out and removes its data. The active account stays as it is, unless it is the removed one. */
export function removeAccount(state: AuthState, chat: ChatStarter, address: string): Promise<void> {
  if (address === state.activeAddress.value) return logout(state, chat);
  return runExclusive(async () => {
    pendingLogouts.add(address);
    await state.sessionManager.removeSession(address);
    state.sessions.value = state.sessionManager.getSessions();
    if (state.registrationAddress.value === address) endRegistration(state);
    wipeSharedRecords();
    useUserStore().cleanup(); // cached profiles don't say which account loaded them
    await wipeAccount(address);
  });
}

/** Removes the data of accounts whose page closed during the logout. */
export const finishPendingLogouts = (state: AuthState): Promise<void> =>
  runExclusive(async () => {
    if (!state.sessions.value.length) useUserStore().cleanup();
    const isSignedOut = (address: string) => !state.sessionManager.getSession(address); // the page may have closed earlier
    await Promise.all(pendingLogouts.list().filter(isSignedOut).map(wipeAccount));
  });

/** Called after another tab has signed an account in or out. This tab keeps its account as long as that is signed in. */
export const followOtherTabs = (state: AuthState, chat: ChatStarter): Promise<void> =>
  runExclusive(async () => {
    const sessionsBefore = state.sessions.value;
    const addressBefore = state.address.value;
    state.sessions.value = state.sessionManager.getSessions();
    const removed = sessionsBefore.filter(({ address }) => !state.sessionManager.getSession(address));
    for (const { address } of removed) loadedPlatform()?.actions.removeAccount(address);
    if (removed.length) useUserStore().cleanup(); // else this tab would store their cached profiles again
    if (state.address.value) return;
    if (addressBefore) {
      state.sessionManager.deactivate(addressBefore);
      return finishLogout(state, chat, addressBefore);
    }
    reloadActiveAccount(state);
    const account = activeKeys(state);
    if (account) activate(state, account); // the chat starts once this tab opens it
  });
