/**
 * Links that open a chat with somebody or a room. What they ask for waits until the chat is connected, over a sign-in and a
 * reload if need be. A chat opens at once; a room that is new to the user is shown first.
 */
import { onMounted, ref, watch } from "vue";
import { useRouter } from "vue-router";
import { useAuthStore } from "#entities/auth/index";
import { useContacts } from "#entities/chat/contacts/index";
import { useChatStore } from "#entities/chat/store/index";
import { translate, type TextKey } from "#shared/i18n/index";
import { AppPages } from "#shared/config/pages";
import { useToast } from "#shared/lib/toast";
import { setDeepLinkHandlers } from "./deepLinks";
import { storedRequests } from "./storedRequests";

export function useLinkRequests() {
  const auth = useAuthStore();
  const chat = useChatStore();
  const router = useRouter();
  const contacts = useContacts();
  const { toast } = useToast();

  /** The room whose preview waits for an answer. */
  const pendingJoinRoomId = ref<string | null>(null);

  const showChat = () => router.push({ name: AppPages.chat });

  async function openReferral(): Promise<void> {
    const address = storedRequests.referral.take();
    if (!address || address === auth.address) return;
    const roomId = await contacts.getOrCreateRoom(address);
    if (!roomId) return toast(translate("invite.acceptFailed"), "error");
    await showChat();
    toast(translate("invite.accepted"), "success");
  }

  function openRoom(): void {
    const roomId = storedRequests.joinRoom.take();
    if (!roomId) return;
    if (chat.rooms.some(({ id }) => id === roomId)) {
      chat.setActiveRoom(roomId);
      void showChat();
    } else pendingJoinRoomId.value = roomId;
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

  function openRequested(): void {
    if (!auth.matrixReady) return;
    void openReferral();
    openRoom();
  }

  watch(() => auth.matrixReady, openRequested);
  onMounted(() =>
    setDeepLinkHandlers({
      onInvite({ address }) {
        storedRequests.referral.set(address);
        openRequested();
      },
      onJoin({ roomId }) {
        storedRequests.joinRoom.set(roomId);
        openRequested();
      },
      onMalformed(url) {
        console.warn("[App] malformed kavro deep-link:", url);
        toast(translate("invite.malformed"), "error");
      },
    }),
  );

  return { pendingJoinRoomId, confirmJoin };
}
