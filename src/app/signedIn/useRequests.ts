/**
 * Opens the person or room of a link once the chat is connected, and the room of a notification at once. For a person or room that
 * is new to the user, a dialog asks first: until then, nobody there learns that the link was followed.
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

  /** The address of the person in a link, while the dialog asks. */
  const pendingPerson = ref<string | null>(null);
  /** The room of a link, while its preview is shown. */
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
    // the key of a text, or the server's message, which `translate` returns unchanged
    if (!result.ok) return toast(translate(result.errorMessage as TextKey), "error");
    await showChat();
    toast(translate("joinRoom.success"), "success");
  }

  /** Others can't write to a new account until the chain has its keys. */
  const isNew = () => auth.registrationPending && (auth.registrationAddress ?? auth.address) === auth.address;
  const isReady = () => auth.matrixReady && chat.roomsInitialized && !isNew();

  /** The user has registered in this page. The person who invited them is opened without a question. */
  let isNewcomer = isNew();
  watch(isNew, (isNewNow) => (isNewcomer ||= isNewNow));

  const chatWith = (address: string) =>
    chat.sortedRooms.find((room) => !room.isGroup && room.membership === "join" && othersIn(room).includes(address));

  /** Waits for the first sync: the stored data may lack a chat with this person, or that the user has blocked them. */
  function askAboutPerson(): void {
    if (!isReady() || chat.syncState !== "SYNCING") return;
    const address = storedRequests.referral.take();
    const needsNoQuestion = isNewcomer;
    isNewcomer = false;
    if (!address || address === auth.address) return;
    const known = chatWith(address);
    if (known) return open(known.id); // a new room would reveal the user to that person
    pendingPerson.value = address;
    if (needsNoQuestion) void openPerson();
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

  /** The room of a clicked notification. It opens once the room list contains it, even offline. A room of another account never opens. */
  const notifiedRoomId = ref<string | null>(null);
  function takeNotification(): void {
    const roomId = storedRequests.notifiedRoom.take();
    if (!roomId) return;
    notifiedRoomId.value = roomId;
    chat.service.noticeNetworkChange(); // syncs at once, since the message may not be here yet
  }
  watch(requestCount, takeNotification, { immediate: true });
  watchEffect(() => {
    const roomId = notifiedRoomId.value;
    if (!roomId || !chat.sortedRooms.some(({ id }) => id === roomId)) return;
    notifiedRoomId.value = null;
    open(roomId);
  });
  onScopeDispose(setNotificationClickHandler(storedRequests.notifiedRoom.set));

  return { showChat, pendingPerson, openPerson, pendingJoinRoomId, confirmJoin };
}
