import { computed, watch } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { useUserStore, type UserProfile } from "#entities/platform/profiles/index";
import { peerOf } from "#features/rooms/index";

/** Others are found by the search. */
const MAX_PEOPLE = 50;

/** The people with whom the user has chats, the latest first. */
export function useKnownPeople() {
  const chat = useChatStore();
  const users = useUserStore();

  const addresses = computed(() => {
    const chats = chat.sortedRooms.filter((room) => !room.isGroup && room.membership !== "invite");
    const peers = chats.map(peerOf).filter((address) => address !== undefined && address !== chat.accountAddress);
    return [...new Set(peers as string[])].slice(0, MAX_PEOPLE);
  });
  watch(addresses, (current) => void users.loadUsersBatch(current), { immediate: true });

  return computed<UserProfile[]>(() =>
    addresses.value.flatMap((address) => {
      const profile = users.users.get(address);
      return profile ? { ...profile, name: chat.getLocalAlias(address) || profile.name } : [];
    }),
  );
}
