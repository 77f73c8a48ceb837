/** Registers an account: the steps after the form, and the choices of the user when the chain does not accept the account. */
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
import { removePhraseOf, savePhraseOf, loadMnemonic } from "./phrase";
import { clearSlot } from "./slot";
import type { RegistrationPoll } from "./poll";
import { endRegistration, type RegistrationProfile } from "./state";

const SUCCESS_MESSAGE_MS = 1500;

/** Signs the new account in once a proxy has promised coins. Its chat starts while the poll publishes the profile. */
export async function register(
  auth: AuthState,
  chat: ChatStarter,
  poll: RegistrationPoll,
  profile: RegistrationProfile,
): Promise<void> {
  const phrase = loadMnemonic();
  if (!phrase) throw new Error("Registration state incomplete");
  const account = accountFromSecret(phrase);
  actAs(account); // another tab may have signed an account in meanwhile
  const promisedBy = [await requestFreeCoins(account.address)];
  await savePhraseOf(account.address, phrase);

  // before the sign-in: if the page closes in between, the next one must know what is left to do
  auth.registrationAddress.value = account.address;
  auth.registrationProfile.value = { ...profile, promisedBy, promisedAt: Date.now() };
  auth.registrationPhase.value = "init";
  auth.registrationPending.value = true;
  await signInLocally(auth, chat, account);
  auth.userInfo.value = { ...profile, address: account.address };
  startActiveAccount(auth, chat);
  poll.start();
  clearSlot();
}

/** Requests coins from another proxy, whose captcha the user has solved. The earlier ones have sent none. */
export async function askAgainForCoins(auth: AuthState, poll: RegistrationPoll): Promise<void> {
  const proxy = await requestFreeCoins(auth.address.value!);
  clearSlot(); // a captcha is valid once
  const profile = auth.registrationProfile.value;
  if (!profile) return; // published meanwhile, since the first coins have arrived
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
  if (auth.address.value) loadedPlatform()?.clearPendingUserInfoAction(auth.address.value); // before the logout, which takes a while
  await logout(auth, chat);
}

/** Shows briefly that the chain has the account, then ends the registration. Other tabs follow through the stored state. */
export async function showConfirmed(auth: AuthState): Promise<void> {
  const { address } = auth;
  const confirmed = address.value;
  auth.registrationProfile.value = null;
  auth.registrationPhase.value = "done";
  await sleep(SUCCESS_MESSAGE_MS);
  if (confirmed) void removePhraseOf(confirmed);
  if (address.value !== confirmed) return;
  endRegistration(auth);
}

/** Does what required an account on the chain: starts the chat, loads the profile and checks the keys. */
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
