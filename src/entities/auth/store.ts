import { keepOnlyDraftsOf, useDraftsOf } from "#entities/chat/drafts/index";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { useAsyncAction } from "./asyncAction";
import { defineStore } from "pinia";
import { watch } from "vue";
import {
  addAccount,
  finishPendingLogouts,
  followOtherTabs,
  login,
  logout,
  removeAccount,
  switchAccount,
} from "./accounts";
import { onChainActivity } from "./chatStart/chainEvents";
import { pushDisplayName } from "./chatStart/displayName";
import { ChatStarter } from "./chatStart/index";
import { editUserData } from "./editProfile";
import { actAs, fetchUserInfo } from "./ownProfile";
import { loadedPlatform, loadPlatform } from "#entities/platform/appInitializer";
import { checkPublishedKeys, republishKeys } from "./publishedKeys";
import { checkUsername, type RegistrationProfile } from "./registration/index";
import { RegistrationPoll } from "./registration/poll";
import * as registration from "./registration/register";
import type { ProfileTexts } from "#entities/platform/profileRecord";
import { activeKeys, createAuthState } from "./state";

/** The accounts of this device, and the running chat of the active one. */
export const useAuthStore = defineStore("auth", () => {
  const state = createAuthState();
  const chat = new ChatStarter(state, () => void checkPublishedKeys(state));
  const poll = new RegistrationPoll(state, () => void registration.showConfirmed(state));
  const editing = useAsyncAction((fields: ProfileTexts) => editUserData(state, fields));

  const stored = activeKeys(state);
  if (stored) {
    state.sessionManager.setActive(stored.address); // for this tab, even if another one switches
    actAs(stored);
  }

  watch(state.address, useDraftsOf, { immediate: true, flush: "sync" }); // before any screen updates
  watch(state.sessions, (sessions) => keepOnlyDraftsOf(sessions.map(({ address }) => address)));

  state.sessionManager.onOtherTabs(() => void followOtherTabs(state, chat));
  watch(state.inactiveAccounts, (accounts) => state.backgroundSync.follow(accounts.map((account) => account.address)), {
    immediate: true,
  });

  // at the start, the nodes may have been unreachable, or only one may have responded
  onChainActivity(() => {
    if (!state.userInfo.value || state.userInfo.value.unconfirmed) void fetchUserInfo(state, { update: true });
    if (state.keyState.value === "unknown") void checkPublishedKeys(state);
  });

  // the registration's state is shared between tabs, and any of them may see it confirmed
  watch(state.registrationPending, (isPending) => {
    if (!isPending) poll.stop();
  });
  watch(state.registrationPhase, (phase, before) => {
    if (before === "done" && phase === "init") void registration.completeRegistration(state, chat);
  });

  // the chat may be connected before the profile is known
  watch(state.userInfo, (profile) => {
    const { address, matrixReady } = state;
    if (address.value && matrixReady.value) pushDisplayName(address.value, profile, getMatrixClientService());
  });

  return {
    ...state,
    login: (secret: string) => login(state, chat, secret),
    addAccount: (secret: string) => addAccount(state, chat, secret),
    switchAccount: (address: string) => switchAccount(state, chat, address),
    removeAccount: (address: string) => removeAccount(state, chat, address),
    logout: () => logout(state, chat),
    finishPendingLogouts: () => finishPendingLogouts(state),
    fetchUserInfo: () => fetchUserInfo(state),
    initMatrix: () => chat.start(),
    openStoredChat: () => chat.open(),
    setSyncStatusCallback: chat.setSyncStatusCallback.bind(chat),
    getBackgroundUnreadCount: (address: string) => state.backgroundSync.getUnreadCount(address),
    checkUsername,
    getMerelinUserData: (address: string) => loadedPlatform()?.getUserData(address) ?? null,
    loadUsersInfo: async (addresses: string[], options?: { update?: boolean }) =>
      (await loadPlatform()).loadUsersInfo(addresses, options),
    republishKeysFromUi: () => republishKeys(state),

    editUserData: editing.execute,
    isEditingUserData: editing.isLoading,

    register: (profile: RegistrationProfile) => registration.register(state, chat, poll, profile),
    resumeRegistrationPoll() {
      if (!poll.isRunning) poll.start();
    },
    askAgainForCoins: () => registration.askAgainForCoins(state, poll),
    retryRegistration: () => registration.retryRegistration(state, poll),
    retryRegistrationWithNewName: (name: string) => registration.retryRegistrationWithNewName(state, poll, name),
    cancelRegistration: () => registration.cancelRegistration(state, chat, poll),
  };
});
