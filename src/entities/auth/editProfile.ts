import { getMatrixClientService } from "#entities/chat/matrix/index";
import { ownPublicKeys } from "./keys";
import { loadPlatform } from "#entities/platform/appInitializer";
import type { EditUserDataResult } from "#entities/platform/profileEdit";
import { allTexts, textsOf, type ProfileTexts } from "#entities/platform/profileRecord";
import { useUserStore } from "#entities/platform/profiles/index";
import { activeKeys, type AuthState } from "./state";

const LARGEST_AVATAR = 5 * 1024 * 1024;

/** Publishes the profile with these fields changed. Name and picture follow on the home server. */
export async function editUserData(auth: AuthState, fields: ProfileTexts): Promise<EditUserDataResult> {
  const account = activeKeys(auth);
  if (!account) throw new Error("Not authenticated");
  const { address, privateKey } = account;
  const platform = await loadPlatform();
  let published: Awaited<ReturnType<typeof platform.people.loadVerified>>;
  try {
    published = await platform.people.loadVerified(address);
  } catch (error) {
    return { success: false, reason: "network", error: String(error) };
  }
  const shown = auth.userInfo.value;
  const current: ProfileTexts = published ? textsOf(published) : ((shown?.unconfirmed ? undefined : shown) ?? {}); // a newcomer has nothing else
  const texts = allTexts({ ...current, ...fields });
  if (!texts.name.trim()) return { success: false, reason: "rejected", error: "profile has no name" };
  const keys = ownPublicKeys(privateKey);
  const result = await platform.editUserData(address, texts, keys, published);

  if (result.success && auth.activeAddress.value === address) {
    auth.userInfo.value = { ...auth.userInfo.value, ...texts, unconfirmed: undefined };
    useUserStore().setUser(address, { address, ...texts, cachedAt: Date.now() });
    if (fields.image && auth.matrixReady.value)
      showAvatar(fields.image).catch((error: unknown) => console.warn("[profile] Matrix avatar sync failed:", error));
  }
  return result;
}

async function showAvatar(url: string): Promise<void> {
  const service = getMatrixClientService();
  const response = await fetch(url);
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  const picture = await response.blob();
  if (picture.size > LARGEST_AVATAR) return console.warn("[profile] avatar exceeds Matrix size limit, skipping");
  await service.setAvatarMxc(await service.uploadAvatar(picture));
}
