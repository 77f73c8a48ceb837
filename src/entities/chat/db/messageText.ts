/** What a decrypted or plain text body says: most are texts, some carry a transfer or a call link as JSON. */
import { callLinkLabel, parseCallLinkBody } from "#entities/chat/messages/index";
import type { LocalMessage, TransferInfo } from "#entities/chat/types";

const TRANSFER_START = '{"_transfer":true';

export type TextDetails = Pick<LocalMessage, "type" | "content" | "transferInfo" | "callLinkInfo">;

/** Five times what can be typed here. */
const MAX_NOTE_LENGTH = 1000;

/** As the sender says. Whether it is true is found out later: see `proof`. */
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

/** A typed text as it is sent: a blank keeps any from being taken for a transfer. */
export const asTyped = (text: string): string => (text.startsWith(TRANSFER_START) ? text.replace(":", ": ") : text);

/** Stand in the room list for a transfer that is being looked for, and for one that was not found. */
export const OPEN_TRANSFER = "[transfer]";
export const MISSING_TRANSFER = "[missing transfer]";

/** The room list's text: it names the amount only where that was paid. */
export function transferPreview({ amount, proof }: Partial<TransferInfo> = {}): string {
  if (proof === "missing") return MISSING_TRANSFER;
  return proof ? `${amount} NUVOT` : OPEN_TRANSFER;
}

export const transferCaption = (transfer: TransferInfo): string => transfer.message || `Sent ${transfer.amount} NUVOT`;

export function readMessageText(body: string, senderAddress: string): TextDetails {
  const transferInfo = parseTransfer(body, senderAddress);
  if (transferInfo) return { type: "transfer", content: transferCaption(transferInfo), transferInfo };
  const callLinkInfo = parseCallLinkBody(body);
  if (callLinkInfo) return { type: "callLink", content: callLinkLabel(callLinkInfo), callLinkInfo };
  return { type: "text", content: body };
}
