import type { ChatStore } from "#entities/chat/store/index";
import { renderMentions } from "#entities/chat/messages/index";
import type { DisplayMessage } from "#entities/chat/types";

/** The text or caption of a message as it is shown, with names in mentions. */
export const shownText = (chat: ChatStore, { content, fileInfo }: DisplayMessage): string =>
  renderMentions(fileInfo?.caption || content, chat.getLocalAlias);
