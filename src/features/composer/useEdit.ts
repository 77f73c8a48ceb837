import { onBeforeUnmount, watch } from "vue";
import { useLiveQuery } from "#entities/chat/db/index";
import { textOf } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import type { useMentions } from "./mentions/useMentions";
import type { useDraft } from "./useDraft";

/**
 * Shows the text of a sent message in the composer for editing. The unfinished edit is kept while another room is open. When
 * the message is deleted meanwhile, the edited text becomes a draft.
 */
export function useEdit(draft: ReturnType<typeof useDraft>, mentions: ReturnType<typeof useMentions>) {
  const chat = useChatStore();
  /** The text of an edit that is resumed. */
  let resumedText: string | undefined;

  watch(
    () => chat.editingMessage,
    (message) => {
      if (message) draft.showWithoutSaving(mentions.readText(resumedText ?? textOf(message)));
      else {
        draft.showDraft();
        mentions.clearMentions();
      }
      resumedText = undefined;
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

  /** Keeps the edit for `resume`. Call it before the draft changes its room. */
  function leave(): void {
    const { editingMessage: message } = chat;
    const { drafts, roomId } = draft.owner.value;
    if (message) drafts?.edits.set(roomId, { message, text: mentions.resolveText() });
    chat.endTask("edit");
  }
  onBeforeUnmount(leave);

  function resume(): void {
    const { drafts, roomId } = draft.owner.value;
    const edit = drafts?.edits.get(roomId);
    drafts?.edits.delete(roomId);
    resumedText = edit?.text;
    chat.endTask("edit");
    if (edit) chat.startEdit(edit.message);
  }

  return { isChanged, leave, resume };
}
