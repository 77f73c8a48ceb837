import { computed, watch } from "vue";
import { useChatStore } from "#entities/chat/store/index";
import { useUserStore, type UserProfile } from "#entities/platform/profiles/index";
import { peerOf } from "#features/rooms/index";

/** Whoever is missing is quicker found by name. */
const MOST = 50;

/** The people whom one already talks to, the latest first. */
export function useKnownPeople() {
  const chat = useChatStore();
  const users = useUserStore();

  const addresses = computed(() => {
    const talks = chat.sortedRooms.filter((room) => !room.isGroup && room.membership !== "invite");
    const peers = talks.map(peerOf).filter((address) => address !== undefined && address !== chat.accountAddress);
    return [...new Set(peers as string[])].slice(0, MOST);
  });
  watch(addresses, (wanted) => void users.loadUsersBatch(wanted), { immediate: true });

  return computed<UserProfile[]>(() =>
    addresses.value.flatMap((address) => {
      const profile = users.users.get(address);
      return profile ? { ...profile, name: chat.getLocalAlias(address) || profile.name } : [];
    }),
  );
}
