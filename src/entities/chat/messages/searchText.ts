import type { DisplayMessage } from "#entities/chat/types";
import { isEncryptedPlaceholder } from "./placeholder";
import { renderMentions, type ResolveName } from "./text";

/** The words of a message as they stand in its bubble, for searching; empty when there are none to be read. */
export function searchText(message: DisplayMessage, resolveName?: ResolveName): string {
  const { type, content, fileInfo, pollInfo } = message;
  if (message.deleted || message.decryptionStatus || type === "system" || isEncryptedPlaceholder(content)) return "";
  if (pollInfo) return [pollInfo.question, ...pollInfo.options.map(({ text }) => text)].join("\n");
  const text = fileInfo ? [type === "file" && fileInfo.name, fileInfo.caption].filter(Boolean).join("\n") : content;
  return renderMentions(text, resolveName);
}
