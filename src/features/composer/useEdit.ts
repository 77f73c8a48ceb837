import { onBeforeUnmount, watch } from "vue";
import { useLiveQuery } from "#entities/chat/db/index";
import { textOf } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import type { useMentions } from "./mentions/useMentions";
import type { useDraft } from "./useDraft";

/**
 * A sent text that stands in the composer to be changed. It waits in its room while another one is open, and ends when its
 * message is deleted: what was typed is a draft then.
 */
export function useEdit(draft: ReturnType<typeof useDraft>, mentions: ReturnType<typeof useMentions>) {
  const chat = useChatStore();
  /** What was typed before the room was left. */
  let typed: string | undefined;

  watch(
    () => chat.editingMessage,
    (message) => {
      if (message) draft.showOther(mentions.readText(typed ?? textOf(message)));
      else {
        draft.showDraft();
        mentions.clearMentions();
      }
      typed = undefined;
    },
  );

  const isChanged = () => !!chat.editingMessage && mentions.resolveText() !== textOf(chat.editingMessage);

  const { data: isDeleted } = useLiveQuery(
    async () => !!(await chat.chatDbKitRef?.messages.isDeleted(chat.editingMessage?.id ?? "")),
    () => chat.editingMessage,
    false,
  );
  watch(isDeleted, () => {
    if (!isDeleted.value || !chat.editingMessage) return;
    if (isChanged()) draft.prepend(draft.text.value);
    chat.endTask("edit");
  });

  /** To be called while the room that is left still has the composer. */
  function leave(): void {
    const { editingMessage: message } = chat;
    const { drafts, roomId } = draft.place.value;
    if (message) drafts?.edits.set(roomId, { message, text: mentions.resolveText() });
    chat.endTask("edit");
  }
  onBeforeUnmount(leave);

  function resume(): void {
    const { drafts, roomId } = draft.place.value;
    const edit = drafts?.edits.get(roomId);
    drafts?.edits.delete(roomId);
    typed = edit?.text;
    chat.endTask("edit");
    if (edit) chat.startEdit(edit.message);
  }

  return { isChanged, leave, resume };
}
