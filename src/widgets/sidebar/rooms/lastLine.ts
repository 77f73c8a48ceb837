/** The second line of a room's row: the newest message, reaction, draft or typing person. */
import { useTimeoutFn } from "@vueuse/core";
import { computed, ref, watch } from "vue";
import { currentDrafts, drafts } from "#entities/chat/drafts/index";
import { useChatStore, useMessagePreview } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { useTypingText } from "#features/rooms/index";
import { useTranslator } from "#shared/i18n/index";
import { isEqual } from "#shared/lib/isEqual";

interface LastLine {
  kind: "typing" | "draft" | "question" | "failed" | "waiting" | "missed" | "note" | "message";
  text: string;
}

/** A text that is not decrypted by then shows as encrypted. */
const DECRYPTION_TIMEOUT_MS = 10_000;
const timedOut = new Set<string>();

/** Whether decryption has taken too long. */
function useDecryptionTimeout(roomId: string, isWaiting: () => boolean) {
  const isOver = ref(timedOut.has(roomId));
  function end(): void {
    timedOut.add(roomId);
    isOver.value = true;
  }
  const { start, stop } = useTimeoutFn(end, DECRYPTION_TIMEOUT_MS, { immediate: false });
  watch(isWaiting, (waits) => (waits && !isOver.value ? start() : stop()), { immediate: true });
  return isOver;
}

export function useLastLine(room: () => DisplayRoom) {
  const chat = useChatStore();
  const { formatPreview } = useMessagePreview();
  const { t } = useTranslator();
  const typing = useTypingText(room);

  /** Empty for a message that is still being decrypted or sent. */
  const preview = computed(() => {
    const { lastMessage } = room();
    return !lastMessage && chat.awaitsLastMessages ? "" : formatPreview(lastMessage, room());
  });
  const hasTimedOut = useDecryptionTimeout(room().id, () => !preview.value);

  const message = computed<LastLine>(() => {
    const { lastMessage, lastMessageReaction } = room();
    if (!preview.value) {
      const isOver = hasTimedOut.value || lastMessage?.decryptionStatus === "failed";
      return isOver ? { kind: "note", text: t("message.encryptedPreview") } : { kind: "waiting", text: "" };
    }
    const isOwn = lastMessage?.senderId === chat.accountAddress;
    if (lastMessage?.callInfo?.missed && !isOwn) return { kind: "missed", text: preview.value };
    if (lastMessage?.callInfo || lastMessage?.type === "system") return { kind: "note", text: preview.value };
    const reaction = lastMessageReaction ? `${lastMessageReaction.emoji} ` : "";
    return { kind: "message", text: reaction + preview.value };
  });

  /** The draft or unsent recording in a room that is not open. */
  function draftIn(roomId: string): string {
    if (roomId === chat.activeRoomId) return "";
    const text = drafts.get(roomId);
    const recording = currentDrafts()?.recordings.get(roomId);
    if (text || !recording) return text;
    return t(recording.kind === "voice" ? "message.voiceMessage" : "message.videoMessage");
  }

  function chooseLine(): LastLine {
    const { id, membership, lastMessage } = room();
    if (typing.value) return { kind: "typing", text: typing.value };
    // the user may have closed the chat before the question about its new recipients appeared there
    if (chat.storedRoomMap.get(id)?.newReaders) return { kind: "question", text: t("contactList.needsAnswer") };
    const draft = draftIn(id);
    if (draft) return { kind: "draft", text: draft };
    if (membership === "invite") return { kind: "question", text: t("contactList.inviteToChat") };
    const hasFailed = !lastMessage && chat.roomFetchStates.get(id)?.status === "error";
    return hasFailed ? { kind: "failed", text: t("contactList.loadError") } : message.value;
  }
  // returns the same object while its content is unchanged, so that the row is not rendered again
  return computed<LastLine>((before) => {
    const line = chooseLine();
    return before && isEqual(before, line) ? before : line;
  });
}
