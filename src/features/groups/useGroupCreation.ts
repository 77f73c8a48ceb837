import { useObjectUrl } from "@vueuse/core";
import { computed, ref, shallowRef } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import type { UserProfile } from "#entities/platform/profiles/index";
import type { TextKey } from "#shared/i18n/index";
import { ImageUploadError } from "#shared/lib/media/avatarImage";

export type GroupMember = Pick<UserProfile, "address" | "name" | "image">;

/** The state of creating a group: first its members, then name and picture. */
export function useGroupCreation() {
  const chat = useChatStore();
  const step = ref<1 | 2>(1);
  const selectedMembers = shallowRef<ReadonlyMap<string, GroupMember>>(new Map());
  const groupName = ref("");
  const groupAvatarFile = shallowRef<File>();
  const isCreating = ref(false);
  const error = ref<TextKey | null>(null);
  const idempotencyKey = crypto.randomUUID();

  function removeMember(address: string): void {
    selectedMembers.value = new Map([...selectedMembers.value].filter(([selected]) => selected !== address));
  }

  function toggleMember({ address, name, image }: GroupMember): void {
    if (selectedMembers.value.has(address)) removeMember(address);
    else selectedMembers.value = new Map(selectedMembers.value).set(address, { address, name, image });
  }

  function goToStep2(): void {
    if (selectedMembers.value.size) step.value = 2;
  }

  /** Opens the new room and returns its id. Returns null and sets `error` on failure. */
  async function createGroup(): Promise<string | null> {
    const name = groupName.value.trim();
    if (!name || !selectedMembers.value.size || isCreating.value) return null;
    isCreating.value = true;
    const isRetry = error.value !== null;
    error.value = null;
    try {
      const people = [...selectedMembers.value.keys()];
      return await chat.createGroup({ name, people, picture: groupAvatarFile.value, idempotencyKey, isRetry });
    } catch (failure) {
      console.error("[useGroupCreation] createGroup error:", failure);
      error.value = failure instanceof ImageUploadError ? "group.pictureFailed" : "group.createFailed";
      return null;
    } finally {
      isCreating.value = false;
    }
  }

  return {
    step,
    selectedMembers,
    selectedMembersList: computed(() => [...selectedMembers.value.values()]),
    groupName,
    groupAvatarPreview: useObjectUrl(groupAvatarFile),
    isCreating,
    error,
    toggleMember,
    removeMember,
    setAvatarFile: (file: File) => void (groupAvatarFile.value = file),
    goToStep1: () => void (step.value = 1),
    goToStep2,
    createGroup,
  };
}
