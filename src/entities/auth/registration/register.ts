/** From the newcomer's form to a signed-in account, and what can be done when the chain does not take it. */
import { useChatStore } from "#entities/chat/store/index";
import { loadedPlatform } from "#entities/platform/appInitializer";
import { sleep } from "#shared/lib/async/timeout";
import { logout, signInLocally, startActiveAccount } from "../accounts";
import type { ChatStarter } from "../chatStart/index";
import { accountFromSecret } from "../keys";
import { actAs, fetchUserInfo } from "../ownProfile";
import { checkPublishedKeys } from "../publishedKeys";
import { activeKeys, type AuthState } from "../state";
import { requestFreeCoins } from "./freeCoins";
import { forgetPhraseOf, keepPhraseOf, loadMnemonic } from "./phrase";
import { forgetRecords } from "./place";
import type { RegistrationPoll } from "./poll";
import { endRegistration, type RegistrationProfile } from "./state";

const SHOW_SUCCESS_MS = 1500;

/** Signs the new account in as soon as coins are promised. Its chat starts while the profile goes to the chain. */
export async function register(
  auth: AuthState,
  chat: ChatStarter,
  poll: RegistrationPoll,
  profile: RegistrationProfile,
): Promise<void> {
  const phrase = loadMnemonic();
  if (!phrase) throw new Error("Registration state incomplete");
  const account = accountFromSecret(phrase);
  actAs(account); // another tab may have signed somebody in meanwhile
  const promisedBy = [await requestFreeCoins(account.address)];
  await keepPhraseOf(account.address, phrase);

  // before the account: a page that closes in between must know what is still to be done
  auth.registrationAddress.value = account.address;
  auth.registrationProfile.value = { ...profile, promisedBy, promisedAt: Date.now() };
  auth.registrationPhase.value = "init";
  auth.registrationPending.value = true;
  await signInLocally(auth, chat, account);
  auth.userInfo.value = { ...profile, address: account.address };
  startActiveAccount(auth, chat);
  poll.start();
  forgetRecords();
}

/** Once a captcha of another proxy than those that have sent no coins is solved. */
export async function askAgainForCoins(auth: AuthState, poll: RegistrationPoll): Promise<void> {
  const proxy = await requestFreeCoins(auth.address.value!).finally(forgetRecords); // a captcha serves once
  const profile = auth.registrationProfile.value;
  if (!profile) return; // the first ones have come meanwhile
  const promisedBy = [...(profile.promisedBy ?? []), proxy];
  auth.registrationProfile.value = { ...profile, promisedBy, promisedAt: Date.now() };
  poll.start();
}

export function retryRegistration(auth: AuthState, poll: RegistrationPoll): void {
  auth.registrationPending.value = true;
  poll.start();
}

export function retryRegistrationWithNewName(auth: AuthState, poll: RegistrationPoll, name: string): void {
  const account = activeKeys(auth);
  if (!account) throw new Error("Not authenticated");
  loadedPlatform()?.clearPendingUserInfoAction(account.address);
  const { language = "en", about = "", image } = auth.registrationProfile.value ?? {};
  const profile = { name, language, about, image };
  auth.registrationProfile.value = profile;
  auth.userInfo.value = { ...profile, address: account.address };
  retryRegistration(auth, poll);
}

/** Removes the new account from this device. */
export async function cancelRegistration(auth: AuthState, chat: ChatStarter, poll: RegistrationPoll): Promise<void> {
  poll.stop();
  if (auth.address.value) loadedPlatform()?.clearPendingUserInfoAction(auth.address.value); // a logout takes its time
  await logout(auth, chat);
}

/** The chain has the account. All tabs learn of it by the stored state. */
export async function showConfirmed(auth: AuthState): Promise<void> {
  const { address } = auth;
  const confirmed = address.value;
  auth.registrationProfile.value = null;
  auth.registrationPhase.value = "done";
  await sleep(SHOW_SUCCESS_MS);
  if (confirmed) void forgetPhraseOf(confirmed);
  if (address.value !== confirmed) return;
  endRegistration(auth);
}

/** What waited for the chain to have the account. */
export async function completeRegistration(auth: AuthState, chat: ChatStarter): Promise<void> {
  const store = useChatStore();
  if (auth.matrixReady.value && store.isRoomListLoading) {
    store.service.client?.retryImmediately();
    void store.refreshRoomsNow();
  }
  void chat.start();
  await fetchUserInfo(auth, { update: true });
  await checkPublishedKeys(auth);
}
