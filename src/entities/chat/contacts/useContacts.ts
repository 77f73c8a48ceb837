import { onScopeDispose, getCurrentScope, ref, shallowRef } from "vue";
import type { SearchUserRecord } from "#entities/platform/index";
import { useUserStore, type UserProfile } from "#entities/platform/profiles/index";
import { serverNow, whenConnected } from "#entities/chat/matrix/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { PROFILE_AVATAR, useChatStore } from "#entities/chat/store/index";
import { CHAIN_ADDRESS_PATTERN } from "#entities/platform/chainAddress";
import { matrixIdLocalPart } from "#entities/chat/identifiers";
import { hexEncodeName } from "#entities/platform/hexName";
import { accountExists } from "./accountExists";
import { findOrCreateDirectRoom } from "./directRoom";
import { cacheResults, mergeHits, searchCached, filterPeople, searchServers } from "./userSearch";

const DEBOUNCE_MS = 300;

export type AddByNicknameResult =
  { status: "created"; roomId: string } | { status: "not_found" } | { status: "multiple"; candidates: UserProfile[] };

const profileOf = ({ address, name, image }: SearchUserRecord): UserProfile => ({
  address,
  name: name || address,
  image,
  about: "",
  site: "",
  language: "",
  unconfirmed: true,
});

/** Searches for people and opens the conversation with one of them. Each caller has its own search. */
export function useContacts() {
  const users = useUserStore();
  const chat = useChatStore();
  const ownAddress = () => addressFromMatrixId(chat.service.getUserId() ?? "");

  const searchQuery = ref("");
  const searchResults = shallowRef<UserProfile[]>([]);
  const isSearching = ref(false);
  const isCreatingRoom = ref(false);
  /** A localisation key. */
  const searchError = ref<string | null>(null);

  let latestSearchId = 0;
  let debounce: ReturnType<typeof setTimeout> | undefined;

  const withoutOneself = (hits: SearchUserRecord[]) => hits.filter(({ address }) => address !== ownAddress());

  /** Stores the profiles of people who have none yet. Profiles from the chain are not replaced by search results. */
  function storeNewProfiles(found: UserProfile[]): void {
    users.setUsers(found.filter(({ address, name }) => name !== address && !users.getUser(address)));
  }

  async function searchUsers(text: string): Promise<void> {
    const query = text.trim();
    const searchId = ++latestSearchId;
    const isCurrent = () => searchId === latestSearchId && !chat.closeSignal.aborted;
    searchError.value = null;
    isSearching.value = !!query;
    if (!query) {
      searchResults.value = [];
      return;
    }
    const cached = withoutOneself(await searchCached(query));
    if (cached.length && isCurrent()) searchResults.value = cached.map(profileOf);

    const show = (hits: SearchUserRecord[]) => {
      const known = filterPeople(users.users.values(), query);
      const found = withoutOneself(mergeHits(hits, known, cached));
      searchResults.value = found.map((hit) => users.getUser(hit.address) ?? profileOf(hit));
      return found;
    };
    const showFirst = (hits: SearchUserRecord[]) => {
      if (isCurrent() && isSearching.value) show(hits);
    };
    const { hits, isReachable } = await searchServers(chat.service, query, showFirst, isCurrent);
    if (!isCurrent()) return;
    const found = show(hits);
    if (!found.length) searchError.value = isReachable ? "search.userNotFound" : "search.serviceUnavailable";
    isSearching.value = false;
    if (!isReachable) return; // names from the home server alone are not reliable enough to be stored
    storeNewProfiles(searchResults.value);
    await cacheResults(query, found);
  }

  /** Searches once the user stops typing. Until then, shows the earlier results that match. */
  function debouncedSearch(text: string): void {
    const query = text.trim();
    clearTimeout(debounce);
    latestSearchId++;
    isSearching.value = !!query;
    searchResults.value = query ? filterPeople(searchResults.value, query) : [];
    debounce = setTimeout(() => void searchUsers(query), DEBOUNCE_MS);
  }

  async function listDirectRoom(roomId: string, address: string): Promise<void> {
    await chat.clearDeletedRoom(roomId);
    const peer = hexEncodeName(address).toLowerCase();
    if (chat.getRoom(roomId)?.isGroup !== false)
      await chat.addRoom({
        id: roomId,
        name: users.getUser(address)?.name ?? address,
        avatar: PROFILE_AVATAR + address,
        isGroup: false,
        members: [matrixIdLocalPart(chat.service.getUserId()), peer],
        membership: "join",
        unreadCount: 0,
        updatedAt: serverNow(),
      });
    // stored now, before the server could add another person
    await chat.chatDbKitRef?.rooms
      .bulkSyncRooms([{ id: roomId, peer }])
      .catch((error: unknown) => console.warn("[useContacts] the other person is not stored:", error));
  }

  /** Opens the conversation with a person, or creates one. On failure, resolves to null and changes nothing. */
  async function getOrCreateRoom(address: string): Promise<string | null> {
    isCreatingRoom.value = true;
    const formerRoomId = chat.activeRoomId;
    const open = chat.createRoomOpener();
    const mayCreate = async () => {
      const exists = !!users.getUser(address) || (await accountExists(address));
      // a text typed in the meantime must not be sent to the former room
      if (exists && chat.activeRoomId === formerRoomId) chat.setActiveRoom(null);
      return exists;
    };
    try {
      await whenConnected(chat.service, chat.closeSignal);
      if (!(await chat.unblockPerson(address))) return null;
      const find = () => findOrCreateDirectRoom(chat.service, address, mayCreate);
      let roomId = await find();
      if (roomId && (await chat.leavingRooms.get(roomId))) roomId = await find(); // it was being deleted
      if (!roomId) return null;
      await listDirectRoom(roomId, address);
      open(roomId);
      chat.refreshRooms();
      return roomId;
    } catch (error) {
      console.error("[useContacts] getOrCreateRoom failed:", error);
      if (formerRoomId && !chat.activeRoomId) open(formerRoomId);
      return null;
    } finally {
      isCreatingRoom.value = false;
    }
  }

  async function openRoomWith(address: string): Promise<AddByNicknameResult> {
    const roomId = await getOrCreateRoom(address);
    return roomId ? { status: "created", roomId } : { status: "not_found" };
  }

  /** Takes an address or a name as the user typed it. */
  async function addByNickname(text: string): Promise<AddByNicknameResult> {
    const wanted = text.trim();
    if (!wanted || wanted === ownAddress()) return { status: "not_found" };
    if (CHAIN_ADDRESS_PATTERN.test(wanted)) return openRoomWith(wanted);
    await searchUsers(wanted);
    const candidates = searchResults.value;
    if (candidates.length > 1) return { status: "multiple", candidates };
    return candidates.length ? openRoomWith(candidates[0].address) : { status: "not_found" };
  }

  if (getCurrentScope()) onScopeDispose(() => clearTimeout(debounce));

  return {
    searchQuery,
    searchResults,
    isSearching,
    isCreatingRoom,
    searchError,
    searchUsers,
    debouncedSearch,
    getOrCreateRoom,
    addByNickname,
  };
}
