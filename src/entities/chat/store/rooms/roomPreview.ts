/** The preview of a room's last message in the room list. */
import {
  fillSystemTemplate,
  humanizeHexIds,
  isEncryptedPlaceholder,
  looksLikeHashName,
  renderMentions,
  replacePostLinks,
  textOf,
} from "#entities/chat/messages/index";
import {
  DELETED_PREVIEW,
  MISSING_TRANSFER,
  UNCHECKED_TRANSFER,
  transferPreview,
  PREVIEW_PLACEHOLDERS,
} from "#entities/chat/db/index";
import type { DisplayMessage, DisplayRoom, MessageType } from "#entities/chat/types";
import type { TextKey, TextParameters } from "#shared/i18n/index";
import { withDecimalSign } from "#shared/lib/text/format";
import { getDisplayName, getLocalAlias } from "../people/displayNames";
import type { ChatState } from "../state";

export type Translate = (key: TextKey, parameters?: TextParameters) => string;

/** A user or room id that could not be replaced by a name. */
const RAW_ID = /[0-9a-f]{16}|![a-z0-9]+:/i;

const MEDIA: Partial<Record<MessageType, { icon: string; key: TextKey }>> = {
  image: { icon: "📷", key: "message.photo" },
  video: { icon: "🎬", key: "message.video" },
  audio: { icon: "🎤", key: "message.voiceMessage" },
  videoCircle: { icon: "🎬", key: "message.videoMessage" },
  file: { icon: "📎", key: "message.file" },
};

/** A message, or content that may be sent as one. */
export type Previewed = Pick<DisplayMessage, "senderId" | "content" | "type"> & Partial<DisplayMessage>;

/** `preview` is the amount that was paid, or one of the markers of `transferPreview`. */
function transferLabel(preview: string, t: Translate): string {
  if (preview === UNCHECKED_TRANSFER) return t("message.transferOpen");
  return preview === MISSING_TRANSFER
    ? t("message.transferMissing")
    : withDecimalSign(preview) || t("message.transfer");
}

function contentPreview(message: Previewed, t: Translate): string {
  const text = textOf(message);
  // for messages without text, the stored preview is an English placeholder (see `previewText`)
  const content = text === "[message]" || text === PREVIEW_PLACEHOLDERS[message.type] ? "" : text;
  const media = MEDIA[message.type];
  if (media) return `${media.icon} ${content || t(media.key)}`;
  const { pollInfo, transferInfo, callLinkInfo } = message;
  switch (message.type) {
    case "poll":
      return `📊 ${pollInfo?.question || content || t("message.poll")}`;
    case "transfer":
      return `💸 ${transferLabel(transferInfo ? transferPreview(transferInfo) : content, t)}`;
    case "callLink":
      return callLinkInfo ? `📞 ${callLinkInfo.label}` : content || "📞";
    default:
      return content;
  }
}

function personName(state: ChatState, address: string, t: Translate): string {
  const name = getDisplayName(state, address);
  return looksLikeHashName(name) ? t("common.unknownUser") : name;
}

function systemPreview(state: ChatState, message: Previewed, t: Translate): string {
  const { senderId, content, systemMeta, callInfo } = message;
  const icon = callInfo ? (callInfo.callType === "video" ? "📹 " : "📞 ") : "";
  if (callInfo?.missed && senderId === state.accountAddress.value) return icon + t("call.noAnswer");
  const nameOf = (address: string) => personName(state, address, t);
  const { template, senderAddr = "", targetAddr, extra } = systemMeta ?? {};
  const text = template
    ? fillSystemTemplate(template, senderAddr, targetAddr, nameOf, t, extra, state.accountAddress.value)
    : humanizeHexIds(content);
  return icon + (RAW_ID.test(text) ? t("system.unknownEvent") : text);
}

export function formatPreview(
  state: ChatState,
  message: Previewed | undefined,
  room: Pick<DisplayRoom, "isGroup">,
  t: Translate,
): string {
  if (!message) return t("contactList.noMessages");
  if (isEncryptedPlaceholder(message.content)) return "";
  if (message.deleted || message.content === DELETED_PREVIEW) return `🚫 ${t("message.deleted")}`;
  if (message.type === "system") return systemPreview(state, message, t);
  const withNames = renderMentions(contentPreview(message, t), (id) => getLocalAlias(state, id));
  const text = humanizeHexIds(replacePostLinks(withNames, `📝 ${t("message.post")}`));
  if (!room.isGroup || !message.senderId) return text;
  const isOwn = message.senderId === state.accountAddress.value;
  return `${isOwn ? t("contactList.you") : personName(state, message.senderId, t)}: ${text}`;
}
