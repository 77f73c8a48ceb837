/** Signing in, and changing between the accounts of this device. */
import { dropMediaCache } from "#entities/chat/media/index";
import { useChatStore } from "#entities/chat/store/index";
import { translate } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";
import { askToKeepStorage, vaultIsPersistent } from "#shared/lib/storage/vault";
import type { ChatStarter } from "./chatStart/index";
import { accountFromSecret, forgetEncryptionKeys, type AccountKeys } from "./keys";
import { actAs, fetchUserInfo } from "./ownProfile";
import { loadedPlatform, loadPlatform } from "#entities/platform/appInitializer";
import { LegacyInstanceBridge } from "#entities/platform/instance";
import { forgetRecords } from "./registration/place";
import { endRegistration, isRegistering } from "./registration/state";
import { useUserStore } from "#entities/platform/profiles/index";
import { leavers, MAX_SESSIONS } from "./sessions/index";
import { activeKeys, rereadActiveAccount, type AuthState } from "./state";
import { faultOf, type SecretFault } from "./typedSecret";
import { wipeAccount, wipeSharedRecords } from "./wipeAccount";

/** `fault`: what is wrong with a recovery phrase. */
export type LoginResult =
  { data: AccountKeys; error: null; fault?: undefined } | { data: null; error: string; fault?: SecretFault };

const INVALID_SECRET = "Invalid private key or mnemonic";

let latestTurn: Promise<unknown> = Promise.resolve();

/** Sign-ins, switches and logouts come one after the other: side by side they would mix two accounts. */
function inTurn<T>(change: () => Promise<T>): Promise<T> {
  const turn = latestTurn.then(change);
  latestTurn = turn.catch(() => {});
  return turn;
}

/** Makes a stored account the active one: from here on the platform acts in its name. */
function activate(state: AuthState, account: AccountKeys): void {
  state.sessionManager.setActive(account.address);
  rereadActiveAccount(state);
  actAs(account);
  useChatStore()
    .hydrateLocalAliasesEarly(account.address)
    .catch((error: unknown) => console.warn("[auth] aliases not loaded:", error));
}

/** Starts what the active account needs; neither waits for the other. */
export function startActiveAccount(state: AuthState, chat: ChatStarter): void {
  void fetchUserInfo(state);
  void chat.start();
}

/** Signs in with a recovery phrase or a private key. The chat starts behind it. */
export async function login(state: AuthState, chat: ChatStarter, secret: string): Promise<LoginResult> {
  await loadPlatform();
  try {
    const account = accountFromSecret(secret);
    await signInLocally(state, chat, account);
    startActiveAccount(state, chat);
    return { data: account, error: null };
  } catch (error) {
    // the secret itself may stand in a library's message
    console.warn("[auth] sign-in refused:", error instanceof Error ? error.name : "");
    return { data: null, error: INVALID_SECRET, fault: faultOf(secret) };
  }
}

/** A key that could not be stored is gone with the page, and the account with it where nobody has another copy. */
async function keepAccount(state: AuthState, { address, privateKey }: AccountKeys): Promise<void> {
  leavers.remove(address);
  await state.sessionManager.addSession(address, privateKey);
  if (!vaultIsPersistent.value) useToast().toast(translate("auth.notKept"), "error", 15_000);
}

export const signInLocally = (state: AuthState, chat: ChatStarter, account: AccountKeys): Promise<void> =>
  inTurn(async () => {
    const first = state.sessions.value.length === 0;
    await keepAccount(state, account);
    if (state.activeAddress.value !== account.address) {
      await chat.finishSending();
      await chat.stop();
    }
    activate(state, account);
    if (first) void askToKeepStorage();
  });

export const switchAccount = (state: AuthState, chat: ChatStarter, address: string): Promise<void> =>
  inTurn(() => changeTo(state, chat, address));

async function changeTo(state: AuthState, chat: ChatStarter, address: string): Promise<void> {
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
  // meanwhile another tab may have signed it out: then the former one goes on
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
    return await inTurn(async () => {
      const sessions = state.sessionManager.getSessions();
      if (sessions.some((session) => session.address === address)) return { error: "Account already added" };
      if (sessions.length >= MAX_SESSIONS) return { error: `Maximum ${MAX_SESSIONS} accounts allowed` };
      await keepAccount(state, account);
      await changeTo(state, chat, address);
      return { error: null };
    });
  } catch (error) {
    console.warn("[auth] account not added:", error instanceof Error ? error.name : "");
    return { error: INVALID_SECRET, fault: faultOf(secret) };
  }
}

/** Signs the active account out and removes all that it has on this device. */
export const logout = (state: AuthState, chat: ChatStarter): Promise<void> =>
  inTurn(async () => {
    const address = state.address.value;
    if (!address) return;
    leavers.add(address);
    await state.sessionManager.removeSession(address);
    forgetRecords();
    await chat.finishSending();
    await leave(state, chat, address);
  });

/**
 * The session of the active account has gone already: no screen may take it for signed in while the rest follows. Where
 * another account remains, its chat starts.
 */
async function leave(state: AuthState, chat: ChatStarter, left: string): Promise<void> {
  const stopped = chat.stop(dropMediaCache);
  rereadActiveAccount(state);
  if (isRegistering(state, left)) endRegistration(state);
  LegacyInstanceBridge.clearGlobalUser();
  forgetEncryptionKeys();
  await stopped;
  useUserStore().cleanup();
  wipeSharedRecords();
  const wiped = state.sessionManager.getSession(left) ? undefined : wipeAccount(left); // another tab may be quick
  const next = activeKeys(state);
  if (next) {
    activate(state, next);
    startActiveAccount(state, chat);
  }
  await wiped;
}

/** Forgets an account. For one that is not active, nothing else changes. */
export function removeAccount(state: AuthState, chat: ChatStarter, address: string): Promise<void> {
  if (address === state.activeAddress.value) return logout(state, chat);
  return inTurn(async () => {
    leavers.add(address);
    await state.sessionManager.removeSession(address);
    state.sessions.value = state.sessionManager.getSessions();
    if (state.registrationAddress.value === address) endRegistration(state);
    wipeSharedRecords();
    useUserStore().cleanup(); // nothing tells through whom somebody is known
    await wipeAccount(address);
  });
}

/** For accounts whose page closed while they signed out. */
export const finishLogouts = (state: AuthState): Promise<void> =>
  inTurn(async () => {
    if (!state.sessions.value.length) useUserStore().cleanup();
    const hasLeft = (address: string) => !state.sessionManager.getSession(address); // it may have closed before that
    await Promise.all(leavers.list().filter(hasLeft).map(wipeAccount));
  });

/** Another tab has signed an account in or out. This one keeps its own account for as long as that is signed in. */
export const followOtherTabs = (state: AuthState, chat: ChatStarter): Promise<void> =>
  inTurn(async () => {
    const known = state.sessions.value;
    const left = state.address.value;
    state.sessions.value = state.sessionManager.getSessions();
    const gone = known.filter(({ address }) => !state.sessionManager.getSession(address));
    for (const { address } of gone) loadedPlatform()?.actions.removeAccount(address);
    if (gone.length) useUserStore().cleanup(); // else this tab would store again whom they knew
    if (state.address.value) return;
    if (left) {
      state.sessionManager.deactivate(left);
      return leave(state, chat, left);
    }
    rereadActiveAccount(state);
    const account = activeKeys(state);
    if (account) activate(state, account); // the chat starts when this tab shows it
  });
