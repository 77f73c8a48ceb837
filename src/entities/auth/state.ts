/** The state of the store "auth". Functions in this folder take it as their first argument. */
import type { Hcrypto } from "#entities/chat/crypto/index";
import { getMatrixClientService, type MatrixKit, type SignInRefusedError } from "#entities/chat/matrix/index";
import { computed, ref, shallowRef } from "vue";
import type { AccountKeys } from "./keys";
import { createRegistrationState } from "./registration/state";
import { BackgroundSync, SessionManager } from "./sessions/index";
import type { ProfileTexts } from "#entities/platform/profileRecord";

/** "starting" also during a retry. */
export type ChatStartState = "idle" | "starting" | "ready" | "failed";

/** Whether others can encrypt for the account: its twelve public keys must be on the chain. */
export type KeyState = "unknown" | "checking" | "published" | "missing" | "missing-no-coins";

export type OwnProfile = ProfileTexts & { address?: string; [field: string]: unknown };

export function createAuthState() {
  const sessionManager = new SessionManager();
  const sessions = shallowRef(sessionManager.getSessions());
  const activeAddress = ref(sessionManager.getActiveAddress());
  const activeSession = computed(() => sessions.value.find((session) => session.address === activeAddress.value));
  const address = computed(() => activeSession.value?.address ?? null);
  const privateKey = computed(() => activeSession.value?.privateKey ?? null);

  return {
    sessionManager,
    backgroundSync: new BackgroundSync(() => getMatrixClientService().baseUrl),
    sessions,
    activeAddress,
    address,
    privateKey,
    isAuthenticated: computed(() => Boolean(address.value && privateKey.value)),
    isMultiAccount: computed(() => sessions.value.length > 1),
    inactiveAccounts: computed(() => sessions.value.filter((session) => session.address !== activeAddress.value)),
    userInfo: shallowRef<OwnProfile | null>(null),
    /** The chat engine of the active account is connected. */
    matrixReady: ref(false),
    /** The progress of the chat's start or, when `chatStart` is "failed", the error. */
    matrixError: ref<string | null>(null),
    chatStart: ref<ChatStartState>("idle"),
    /** Set when the server refused the last sign-in. */
    signInRefusal: shallowRef<SignInRefusedError | null>(null),
    /** The server has not responded for a while; `initMatrix` then starts a new attempt. */
    isChatStartSlow: ref(false),
    /** No proxy responds, so names, coins and keys are missing. */
    isPlatformUnreachable: ref(false),
    /** The proxies return different profiles for the account, and this device has no earlier one to compare them with. */
    isProfileDisputed: ref(false),
    matrixKit: shallowRef<MatrixKit | null>(null),
    hcrypto: shallowRef<Hcrypto | null>(null),
    keyState: ref<KeyState>("unknown"),
    ...createRegistrationState(),
  };
}

export type AuthState = ReturnType<typeof createAuthState>;

/** Takes over the active account from the session manager, and clears the profile of the previous one. */
export function reloadActiveAccount(state: AuthState): void {
  state.sessions.value = state.sessionManager.getSessions();
  state.activeAddress.value = state.sessionManager.getActiveAddress();
  state.userInfo.value = null;
  state.keyState.value = "unknown";
  state.isProfileDisputed.value = false;
}

export function activeKeys(state: AuthState): AccountKeys | null {
  const { address, privateKey } = state;
  return address.value && privateKey.value ? { address: address.value, privateKey: privateKey.value } : null;
}
