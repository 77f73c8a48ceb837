/**
 * Opens what a link asked for, as soon as the chat is connected and knows its rooms, and the room of a notice at once.
 * A person, or a room that is new to the user, is shown first: nobody there learns of it without a yes.
 */
import { onScopeDispose, ref, watch, watchEffect } from "vue";
import { useRouter } from "vue-router";
import { useAuthStore } from "#entities/auth/index";
import { useContacts } from "#entities/chat/contacts/index";
import { setNotificationClickHandler, useChatStore } from "#entities/chat/store/index";
import { othersIn } from "#features/rooms/index";
import { translate, type TextKey } from "#shared/i18n/index";
import { AppPages } from "#shared/config/pages";
import { useSidebarTabs } from "#widgets/sidebar/sidebarTabs";
import { useToast } from "#shared/lib/page/toast";
import { requestCount, storedRequests } from "#app/storedRequests";

export function useRequests() {
  const auth = useAuthStore();
  const chat = useChatStore();
  const router = useRouter();
  const contacts = useContacts();
  const { toast } = useToast();

  /** The person of a link, until the question is answered. */
  const pendingPerson = ref<string | null>(null);
  /** The room whose preview waits for an answer. */
  const pendingJoinRoomId = ref<string | null>(null);

  const { showConversation } = useSidebarTabs();
  function showChat() {
    showConversation();
    return router.push({ name: AppPages.chat });
  }

  function open(roomId: string): void {
    chat.setActiveRoom(roomId);
    void showChat();
  }

  async function openPerson(): Promise<void> {
    const address = pendingPerson.value;
    pendingPerson.value = null;
    if (!address) return;
    const roomId = await contacts.getOrCreateRoom(address);
    if (!roomId) return toast(translate("invite.acceptFailed"), "error");
    await showChat();
    toast(translate("invite.accepted"), "success");
  }

  function openJoined(roomId: string): void {
    if (chat.getRoom(roomId)) open(roomId);
    else pendingJoinRoomId.value = roomId;
  }

  async function confirmJoin(): Promise<void> {
    const roomId = pendingJoinRoomId.value;
    pendingJoinRoomId.value = null;
    if (!roomId) return;
    const result = await chat.joinRoomById(roomId);
    // a key, or the server's own words, which come back unchanged
    if (!result.ok) return toast(translate(result.errorMessage as TextKey), "error");
    await showChat();
    toast(translate("joinRoom.success"), "success");
  }

  /** Nobody can write to a new account before the chain has its keys. */
  const isNew = () => auth.registrationPending && (auth.registrationAddress ?? auth.address) === auth.address;
  const isReady = () => auth.matrixReady && chat.roomsInitialized && !isNew();

  /** Whoever registers after an invitation wants to go there, and is nobody yet whom somebody could find out. */
  let isNewcomer = isNew();
  watch(isNew, (isSo) => (isNewcomer ||= isSo));

  const chatWith = (address: string) =>
    chat.sortedRooms.find((room) => !room.isGroup && room.membership === "join" && othersIn(room).includes(address));

  /** What the client has stored may be older than a block: first comes what the server knows. */
  function askAboutPerson(): void {
    if (!isReady() || chat.syncState !== "SYNCING") return;
    const address = storedRequests.referral.take();
    const isExpected = isNewcomer;
    isNewcomer = false;
    if (!address || address === auth.address) return;
    const known = chatWith(address);
    if (known) return open(known.id); // never a new one, which would tell them who has come
    pendingPerson.value = address;
    if (isExpected) void openPerson();
  }
  watch([isReady, () => chat.syncState, requestCount], askAboutPerson, { immediate: true });

  function openRequested(): void {
    if (!isReady()) return;
    const [joinRoomId, share] = [storedRequests.joinRoom.take(), storedRequests.share.take()];
    if (joinRoomId) openJoined(joinRoomId);
    if (share) {
      chat.forwardSharedContent(JSON.parse(share));
      void showChat();
    }
  }

  watch([isReady, requestCount], openRequested, { immediate: true });

  /** The room of a notice opens as soon as the list has it, also without network. One of another account never gets there. */
  const noticeRoomId = ref<string | null>(null);
  function takeNotice(): void {
    const roomId = storedRequests.noticeRoom.take();
    if (!roomId) return;
    noticeRoomId.value = roomId;
    chat.service.noticeNetworkChange(); // its message may not have come yet
  }
  watch(requestCount, takeNotice, { immediate: true });
  watchEffect(() => {
    const roomId = noticeRoomId.value;
    if (!roomId || !chat.sortedRooms.some(({ id }) => id === roomId)) return;
    noticeRoomId.value = null;
    open(roomId);
  });
  onScopeDispose(setNotificationClickHandler(storedRequests.noticeRoom.set));

  return { showChat, pendingPerson, openPerson, pendingJoinRoomId, confirmJoin };
}
