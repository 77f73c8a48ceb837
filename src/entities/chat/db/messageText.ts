/** Reads the body of a text message: a text, or a transfer or call link as JSON. */
import { callLinkLabel, parseCallLinkBody } from "#entities/chat/messages/index";
import type { LocalMessage, TransferInfo } from "#entities/chat/types";

const TRANSFER_START = '{"_transfer":true';

export type TextDetails = Pick<LocalMessage, "type" | "content" | "transferInfo" | "callLinkInfo">;

/** Five times the limit for the user's own notes. */
const MAX_NOTE_LENGTH = 1000;

/** Reads the sender's claim. Whether the coins were sent is checked later: see `TransferInfo.proof`. */
export function readTransfer(fields: Record<string, unknown>, senderAddress: string): TransferInfo | undefined {
  const { txId, amount, from, to, message } = fields;
  if (typeof txId !== "string" || !/^[0-9a-f]{64}$/i.test(txId) || from !== senderAddress) return undefined;
  if (typeof to !== "string" || !Number.isFinite(Number(amount))) return undefined;
  const note = typeof message === "string" && message ? { message: message.slice(0, MAX_NOTE_LENGTH) } : {};
  return { txId: txId.toLowerCase(), amount: Number(amount), from: senderAddress, to, ...note };
}

function parseTransfer(body: string, senderAddress: string): TransferInfo | undefined {
  if (!body.startsWith(TRANSFER_START)) return undefined;
  try {
    return readTransfer(JSON.parse(body) as Record<string, unknown>, senderAddress);
  } catch {
    return undefined;
  }
}

/** Inserts a space into a text that would be read as a transfer. */
export const escapeTransfer = (text: string): string =>
  text.startsWith(TRANSFER_START) ? text.replace(":", ": ") : text;

/** In the room list: a transfer that is still being checked, and one that was not found. */
export const UNCHECKED_TRANSFER = "[transfer]";
export const MISSING_TRANSFER = "[missing transfer]";

/** The text in the room list. It only names an amount that was paid. */
export function transferPreview({ amount, proof }: Partial<TransferInfo> = {}): string {
  if (proof === "missing") return MISSING_TRANSFER;
  return proof ? `${amount} NUVOT` : UNCHECKED_TRANSFER;
}

export const transferCaption = (transfer: TransferInfo): string => transfer.message || `Sent ${transfer.amount} NUVOT`;

export function readMessageText(body: string, senderAddress: string): TextDetails {
  const transferInfo = parseTransfer(body, senderAddress);
  if (transferInfo) return { type: "transfer", content: transferCaption(transferInfo), transferInfo };
  const callLinkInfo = parseCallLinkBody(body);
  if (callLinkInfo) return { type: "callLink", content: callLinkLabel(callLinkInfo), callLinkInfo };
  return { type: "text", content: body };
}
