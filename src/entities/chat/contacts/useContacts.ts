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

/** Searching people and opening the conversation with one of them. Each caller has a search of its own. */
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

  let newestSearch = 0;
  let debounce: ReturnType<typeof setTimeout> | undefined;

  const withoutOneself = (hits: SearchUserRecord[]) => hits.filter(({ address }) => address !== ownAddress());

  /** A search may tell of somebody new, but says nothing about those whose profile the chain has given. */
  function rememberNew(found: UserProfile[]): void {
    users.setUsers(found.filter(({ address, name }) => name !== address && !users.getUser(address)));
  }

  async function searchUsers(text: string): Promise<void> {
    const query = text.trim();
    const search = ++newestSearch;
    const isCurrent = () => search === newestSearch && !chat.closeSignal.aborted;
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
    const showFirst = (hits: SearchUserRecord[]) => isCurrent() && isSearching.value && show(hits);
    const { hits, isReachable } = await searchServers(chat.service, query, showFirst, isCurrent);
    if (!isCurrent()) return;
    const found = show(hits);
    if (!found.length) searchError.value = isReachable ? "search.userNotFound" : "search.serviceUnavailable";
    isSearching.value = false;
    if (!isReachable) return; // the home server's names are not sure
    rememberNew(searchResults.value);
    await cacheResults(query, found);
  }

  /** Searches once the person stops typing. What is shown until then fits what they have typed. */
  function debouncedSearch(text: string): void {
    const query = text.trim();
    clearTimeout(debounce);
    newestSearch++;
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
    // before the server can add anybody to it
    await chat.chatDbKitRef?.rooms
      .bulkSyncRooms([{ id: roomId, peer }])
      .catch((error: unknown) => console.warn("[useContacts] the other person is not kept:", error));
  }

  /** Opens the conversation with a person, made when there is none. Null, with nothing changed, when that failed. */
  async function getOrCreateRoom(address: string): Promise<string | null> {
    isCreatingRoom.value = true;
    const former = chat.activeRoomId;
    const open = chat.createRoomOpener();
    const mayCreate = async () => {
      const exists = !!users.getUser(address) || (await accountExists(address));
      // a text typed meanwhile must not go to whoever was there before
      if (exists && chat.activeRoomId === former) chat.setActiveRoom(null);
      return exists;
    };
    try {
      await whenConnected(chat.service, chat.closeSignal);
      if (!(await chat.unblockPerson(address))) return null;
      const find = () => findOrCreateDirectRoom(chat.service, address, mayCreate);
      let roomId = await find();
      if (roomId && (await chat.leavingRooms.get(roomId))) roomId = await find(); // their former chat was just being deleted
      if (!roomId) return null;
      await listDirectRoom(roomId, address);
      open(roomId);
      chat.refreshRooms();
      return roomId;
    } catch (error) {
      console.error("[useContacts] getOrCreateRoom failed:", error);
      if (former && !chat.activeRoomId) open(former);
      return null;
    } finally {
      isCreatingRoom.value = false;
    }
  }

  async function createdOrNot(address: string): Promise<AddByNicknameResult> {
    const roomId = await getOrCreateRoom(address);
    return roomId ? { status: "created", roomId } : { status: "not_found" };
  }

  /** Takes an address or a name as the user typed it. */
  async function addByNickname(text: string): Promise<AddByNicknameResult> {
    const wanted = text.trim();
    if (!wanted || wanted === ownAddress()) return { status: "not_found" };
    if (CHAIN_ADDRESS_PATTERN.test(wanted)) return createdOrNot(wanted);
    await searchUsers(wanted);
    const candidates = searchResults.value;
    if (candidates.length > 1) return { status: "multiple", candidates };
    return candidates.length ? createdOrNot(candidates[0].address) : { status: "not_found" };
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
