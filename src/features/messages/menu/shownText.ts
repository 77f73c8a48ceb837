import type { ChatStore } from "#entities/chat/store/index";
import { renderMentions } from "#entities/chat/messages/index";
import type { DisplayMessage } from "#entities/chat/types";

/** The words of a message as they are shown. */
export const shownText = (chat: ChatStore, { content, fileInfo }: DisplayMessage): string =>
  renderMentions(fileInfo?.caption || content, chat.getLocalAlias);
