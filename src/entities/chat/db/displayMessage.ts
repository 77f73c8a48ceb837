/** Converts stored messages to those that the views show, and sorts them. */
import {
  type DisplayMessage,
  type LocalMessage,
  type LocalStatus,
  type MessageStatus,
  type ReplyQuote,
} from "#entities/chat/types";

/** The event id, or the client id until the server has the message. */
export const localMessageTimelineId = (row: LocalMessage): string => row.eventId ?? row.clientId;

export const isDeletedMessage = (row: Partial<Pick<LocalMessage, "softDeleted" | "deleted">>): boolean =>
  !!row.softDeleted || !!row.deleted;

/**
 * Whether a message after the read marker is unread. All are, except
 *
 * - the user's own
 * - deleted ones
 * - system messages, unless they record a missed call
 *
 * `store/reading/unreadCount.ts` has the same rule for the events that the client has. There, missed calls that the user has
 * returned don't count either. Here they do, since this function sees only one message.
 */
export const countsAsUnread = (message: LocalMessage | DisplayMessage, ownAddress: string): boolean =>
  message.senderId !== ownAddress &&
  !isDeletedMessage(message) &&
  (message.type !== "system" || !!message.callInfo?.missed);

/** The quote of a deleted message: only the deletion is shown. */
export const emptiedQuote = (quote: ReplyQuote): ReplyQuote => ({ ...quote, deleted: true, senderId: "", content: "" });

/** No quote is shown of a message that was deleted before it was sent, since nobody else sees one. */
const shownQuote = (quote?: ReplyQuote) => (quote?.deleted && !quote.id.startsWith("$") ? undefined : quote);

export const awaitsDecryption = ({ decryptionStatus }: LocalMessage): boolean =>
  decryptionStatus === "pending" || decryptionStatus === "failed";

/** Whether the message was deleted before the server had it. No timeline shows such messages. */
export const isLocalOnlyTombstone = (row: LocalMessage): boolean => !row.eventId && isDeletedMessage(row);

const compareTexts = new Intl.Collator().compare;

export const compareLocalMessagesTimelineAsc = (a: LocalMessage, b: LocalMessage): number =>
  a.timestamp - b.timestamp || compareTexts(localMessageTimelineId(a), localMessageTimelineId(b));

export const sortLocalMessagesTimelineAsc = (rows: readonly LocalMessage[]): LocalMessage[] =>
  [...rows].sort(compareLocalMessagesTimelineAsc);

const GROUP_MS = 60_000;

/** Whether the bubble is drawn together with the previous one. */
export const isGroupedWithPrevious = (previous?: DisplayMessage | null, current?: DisplayMessage | null): boolean =>
  !!previous &&
  !!current &&
  previous.type !== "system" &&
  current.type !== "system" &&
  previous.senderId === current.senderId &&
  current.timestamp - previous.timestamp < GROUP_MS;

/** An own message counts as failed also when its last edit could not be sent. */
export const sendingStatusOf = ({ status, editFailed }: LocalMessage): LocalStatus => (editFailed ? "failed" : status);

const messageStatuses: Record<LocalStatus, MessageStatus> = {
  pending: "sending",
  syncing: "sending",
  synced: "sent",
  failed: "failed",
  cancelled: "cancelled",
  delivered: "delivered",
  read: "read",
};

export const localStatusToMessageStatus = (status: LocalStatus): MessageStatus | undefined => messageStatuses[status];

/** The status of an own message. One that the server has is "read" once the recipient has read up to its time. */
export function deriveOutboundStatus(
  status: LocalStatus | null | undefined,
  timestamp: number,
  outboundWatermarkTs: number,
): MessageStatus {
  if (status === "pending" || status === "syncing") return "sending";
  if (status === "failed" || status === "cancelled") return status;
  return outboundWatermarkTs >= timestamp ? "read" : "sent";
}

export function localToMessage(row: LocalMessage, outboundWatermarkTs?: number, myAddress?: string): DisplayMessage {
  const isOwn = !!myAddress && row.senderId === myAddress;
  const status =
    isOwn && outboundWatermarkTs !== undefined
      ? deriveOutboundStatus(sendingStatusOf(row), row.timestamp, outboundWatermarkTs)
      : localStatusToMessageStatus(row.status);
  const message: DisplayMessage = {
    id: localMessageTimelineId(row),
    _key: row.clientId,
    roomId: row.roomId,
    senderId: row.senderId,
    content: "",
    timestamp: new Date(row.timestamp).getTime() || 0, // views fail on an invalid date, which a server may have sent
    status: status ?? "sent",
    type: row.type,
    callInfo: row.callInfo,
    systemMeta: row.systemMeta,
    uploadProgress: row.uploadProgress,
    deleted: isDeletedMessage(row),
    decryptionStatus: row.decryptionStatus === "ok" ? undefined : row.decryptionStatus,
  };
  if (message.deleted) return message;
  return {
    ...message,
    content: row.content,
    edited: row.edited,
    fileInfo: row.fileInfo && { ...row.fileInfo, url: row.localBlobUrl || row.fileInfo.url },
    replyTo: shownQuote(row.replyTo),
    reactions: row.reactions,
    forwardedFrom: row.forwardedFrom,
    pollInfo: row.pollInfo,
    transferInfo: row.transferInfo,
    callLinkInfo: row.callLinkInfo,
    linkPreview: row.linkPreview,
  };
}

/** Leaves out the second record of a call: when its connection is lost, both sides send one. */
export function oneRecordPerCall(rows: readonly LocalMessage[]): LocalMessage[] {
  const calls = new Set<string>();
  return rows.filter(({ callInfo }) => {
    if (!callInfo?.callId) return true;
    const isFirst = !calls.has(callInfo.callId);
    calls.add(callInfo.callId);
    return isFirst;
  });
}

/** Converts each row. A damaged one is shown as an error, so that the others still appear. */
export const localToMessages = (
  rows: readonly LocalMessage[],
  outboundWatermarkTs?: number,
  myAddress?: string,
): DisplayMessage[] =>
  rows.map((row) => {
    try {
      return localToMessage(row, outboundWatermarkTs, myAddress);
    } catch (error) {
      const id = row?.eventId ?? row?.clientId;
      console.error("[localToMessages] Failed to convert LocalMessage, using placeholder:", id, error);
      const fallbackId = `corrupt_${row?.localId ?? Date.now()}`;
      return {
        id: id ?? fallbackId,
        _key: row?.clientId ?? row?.eventId ?? fallbackId,
        roomId: row?.roomId ?? "",
        senderId: row?.senderId ?? "",
        content: "[message error]",
        timestamp: row?.timestamp ?? Date.now(),
        status: "sent",
        type: row?.type ?? "text",
        deleted: false,
      };
    }
  });
