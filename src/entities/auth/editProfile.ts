import { getMatrixClientService } from "#entities/chat/matrix/index";
import { ownPublicKeys } from "./keys";
import { loadPlatform } from "#entities/platform/appInitializer";
import type { EditUserDataResult } from "#entities/platform/profileEdit";
import { allTexts, textsOf, type ProfileTexts } from "#entities/platform/profileRecord";
import { useUserStore } from "#entities/platform/profiles/index";
import { activeKeys, type AuthState } from "./state";

const MAX_AVATAR_BYTES = 5 * 1024 * 1024;

/** Publishes the profile with these fields changed, then updates the avatar on the home server. */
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
  const confirmed = shown?.unconfirmed ? undefined : shown;
  const current: ProfileTexts = published ? textsOf(published) : (confirmed ?? {}); // a new account has published none
  const texts = allTexts({ ...current, ...fields });
  if (!texts.name.trim()) return { success: false, reason: "rejected", error: "profile has no name" };
  const keys = ownPublicKeys(privateKey);
  const result = await platform.editUserData(address, texts, keys, published);

  if (result.success && auth.activeAddress.value === address) {
    auth.userInfo.value = { ...auth.userInfo.value, ...texts, unconfirmed: undefined };
    useUserStore().setUser(address, { address, ...texts, cachedAt: Date.now() });
    if (fields.image && auth.matrixReady.value)
      updateAvatar(fields.image).catch((error: unknown) => console.warn("[profile] Matrix avatar sync failed:", error));
  }
  return result;
}

async function updateAvatar(url: string): Promise<void> {
  const service = getMatrixClientService();
  const response = await fetch(url);
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  const picture = await response.blob();
  if (picture.size > MAX_AVATAR_BYTES) return console.warn("[profile] avatar exceeds Matrix size limit, skipping");
  await service.setAvatarMxc(await service.uploadAvatar(picture));
}
