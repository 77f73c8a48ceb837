/** Signing in, and changing between the accounts of this device. */
import { dropMediaCache } from "#entities/chat/media/index";
import { useChatStore } from "#entities/chat/store/index";
import { askToKeepStorage, sessionVault } from "#shared/lib/vault";
import type { ChatStarter } from "./chatStart/index";
import { accountFromSecret, forgetEncryptionKeys, type AccountKeys } from "./keys";
import { actAs, fetchUserInfo } from "./ownProfile";
import { LegacyInstanceBridge } from "./platform/instance";
import { endRegistration, isRegistering } from "./registration/state";
import { useUserStore } from "./profiles/index";
import { MAX_SESSIONS } from "./sessions/index";
import { activeKeys, rereadSessions, type AuthState } from "./state";
import { wipeAccount } from "./wipeAccount";

export type LoginResult = { data: AccountKeys; error: null } | { data: null; error: string };

const INVALID_SECRET = "Invalid private key or mnemonic";

/** A logout that still removes things: whoever signs in next waits for it, or would lose what is new. */
let leaving: Promise<unknown> = Promise.resolve();

/** Makes a stored account the active one: from here on the platform acts in its name. */
function activate(state: AuthState, account: AccountKeys): void {
  state.sessionManager.setActive(account.address);
  rereadSessions(state);
  state.userInfo.value = null;
  state.keyState.value = "unknown";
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
  try {
    const account = accountFromSecret(secret);
    await signInLocally(state, chat, account);
    startActiveAccount(state, chat);
    return { data: account, error: null };
  } catch (error) {
    // the secret itself may stand in a library's message
    console.warn("[auth] sign-in refused:", error instanceof Error ? error.name : "");
    return { data: null, error: INVALID_SECRET };
  }
}

export async function signInLocally(state: AuthState, chat: ChatStarter, account: AccountKeys): Promise<void> {
  await leaving;
  const first = state.sessions.value.length === 0;
  await state.sessionManager.addSession(account.address, account.privateKey);
  if (state.activeAddress.value !== account.address) await chat.stop();
  activate(state, account);
  if (first) void askToKeepStorage();
}

export async function switchAccount(state: AuthState, chat: ChatStarter, address: string): Promise<void> {
  if (address === state.activeAddress.value) return;
  const session = state.sessionManager.getSession(address);
  if (!session) {
    const text = `Error: Session not found: ${address}`;
    console.error("[auth] switchAccount failed:", text);
    state.matrixError.value = text;
    return;
  }
  const left = state.activeAddress.value;
  await chat.stop();
  activate(state, session);
  state.backgroundSync.promote(address);
  if (left) countUnreadOf(state, left);
  startActiveAccount(state, chat);
}

function countUnreadOf(state: AuthState, address: string): void {
  const { accessToken, homeserverUrl, syncToken } = state.sessionManager.getSession(address) ?? {};
  if (accessToken && homeserverUrl && syncToken)
    state.backgroundSync.demote({ address, accessToken, homeserverUrl, syncToken });
}

export async function addAccount(
  state: AuthState,
  chat: ChatStarter,
  secret: string,
): Promise<{ error: string | null }> {
  try {
    const account = accountFromSecret(secret);
    await leaving;
    const sessions = state.sessionManager.getSessions();
    if (sessions.some((session) => session.address === account.address)) return { error: "Account already added" };
    if (sessions.length >= MAX_SESSIONS) return { error: `Maximum ${MAX_SESSIONS} accounts allowed` };
    await state.sessionManager.addSession(account.address, account.privateKey);
    rereadSessions(state);
    await switchAccount(state, chat, account.address);
    return { error: null };
  } catch (error) {
    console.warn("[auth] account not added:", error instanceof Error ? error.name : "");
    return { error: INVALID_SECRET };
  }
}

/**
 * Signs the active account out and removes all that it has on this device. The session goes first, so that no screen
 * takes the account for signed in while the rest is wiped. Where another account remains, its chat starts.
 */
export async function logout(state: AuthState, chat: ChatStarter): Promise<void> {
  const account = activeKeys(state);
  if (!account) return;
  const session = state.sessionManager.getSession(account.address);
  await state.sessionManager.removeSession(account.address);
  rereadSessions(state);
  state.userInfo.value = null;
  state.keyState.value = "unknown";
  if (isRegistering(state, account.address)) endRegistration(state);
  for (const name of sessionVault.names()) void sessionVault.remove(name); // a phrase that was shown here
  LegacyInstanceBridge.clearGlobalUser();
  forgetEncryptionKeys();

  const remove = async () => {
    await chat.stop();
    await dropMediaCache();
    useUserStore().cleanup();
    await wipeAccount(account.address, session);
  };
  await (leaving = remove().catch((error: unknown) => console.error("[auth] logout:", error)));

  const next = activeKeys(state);
  if (!next) return state.backgroundSync.stopAll();
  state.backgroundSync.promote(next.address);
  activate(state, next);
  startActiveAccount(state, chat);
}

/** Forgets an account. For one that is not active, nothing else changes. */
export async function removeAccount(state: AuthState, chat: ChatStarter, address: string): Promise<void> {
  if (address === state.activeAddress.value) return logout(state, chat);
  const session = state.sessionManager.getSession(address);
  state.backgroundSync.stop(address);
  await state.sessionManager.removeSession(address);
  rereadSessions(state);
  if (state.registrationProfile.value?.address === address) endRegistration(state);
  await (leaving = wipeAccount(address, session));
}
