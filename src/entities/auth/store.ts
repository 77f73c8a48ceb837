import { onVaultChange } from "#shared/lib/vault";
import { defineStore } from "pinia";
import { addAccount, login, logout, removeAccount, startActiveAccount, switchAccount } from "./accounts";
import { ChatStarter } from "./chatStart/index";
import { actAs, fetchUserInfo } from "./ownProfile";
import { getAppInitializer } from "./platform/appInitializer";
import { LegacyInstanceBridge } from "./platform/instance";
import { checkPublishedKeys, republishKeys } from "./publishedKeys";
import { activeKeys, createAuthState, rereadSessions } from "./state";

/** The accounts of this device, and the running chat of the active one. */
export const useAuthStore = defineStore("auth", () => {
  const state = createAuthState();
  const chat = new ChatStarter(state, () => void checkPublishedKeys(state));

  const stored = activeKeys(state);
  if (stored) actAs(stored);

  // another tab may have signed an account out
  onVaultChange(() => {
    const before = state.address.value;
    const known = state.sessions.value;
    rereadSessions(state);
    for (const { address } of known)
      if (!state.sessionManager.getSession(address)) getAppInitializer().actions?.removeAccount(address);
    if (before === state.address.value) return;
    const next = activeKeys(state);
    if (next) actAs(next);
    else LegacyInstanceBridge.clearGlobalUser();
    void chat.stop().then(() => startActiveAccount(state, chat));
  });

  return {
    ...state,
    login: (secret: string) => login(state, chat, secret),
    addAccount: (secret: string) => addAccount(state, chat, secret),
    switchAccount: (address: string) => switchAccount(state, chat, address),
    removeAccount: (address: string) => removeAccount(state, chat, address),
    logout: () => logout(state, chat),
    fetchUserInfo: () => fetchUserInfo(state),
    initMatrix: () => chat.start(),
    setSyncStatusCallback: chat.setSyncStatusCallback.bind(chat),
    getBackgroundUnreadCount: (address: string) => state.backgroundSync.getUnreadCount(address),
    checkUsername: (name: string) => getAppInitializer().checkUsernameExists(name),
    republishKeysFromUi: () => republishKeys(state),
  };
});
