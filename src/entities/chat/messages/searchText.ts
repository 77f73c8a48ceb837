import type { DisplayMessage } from "#entities/chat/types";
import { isEncryptedPlaceholder } from "./placeholder";
import { renderMentions, type ResolveName } from "./text";

/** The text of a message for the search, as its bubble shows it. Empty if there is none. */
export function searchText(message: DisplayMessage, resolveName?: ResolveName): string {
  const { type, content, fileInfo, pollInfo } = message;
  if (message.deleted || message.decryptionStatus || type === "system" || isEncryptedPlaceholder(content)) return "";
  if (pollInfo) return [pollInfo.question, ...pollInfo.options.map(({ text }) => text)].join("\n");
  const text = fileInfo ? [type === "file" && fileInfo.name, fileInfo.caption].filter(Boolean).join("\n") : content;
  return renderMentions(text, resolveName);
}
