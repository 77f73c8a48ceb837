/** What a decrypted or plain text body says: most are texts, some carry a transfer or a call link as JSON. */
import { callLinkLabel, parseCallLinkBody } from "#entities/chat/messages/index";
import type { LocalMessage, TransferInfo } from "#entities/chat/types";

const TRANSFER_START = '{"_transfer":true';

export type TextDetails = Pick<LocalMessage, "type" | "content" | "transferInfo" | "callLinkInfo">;

/** Anybody can claim a transfer: it counts only when the sender is the one who paid, and it names a transaction. */
export function readTransfer(fields: Record<string, unknown>, senderAddress: string): TransferInfo | undefined {
  const { txId, amount, from, to, message } = fields;
  if (typeof txId !== "string" || !/^[0-9a-f]{64}$/i.test(txId) || from !== senderAddress) return undefined;
  if (typeof to !== "string" || !Number.isFinite(Number(amount))) return undefined;
  const note = typeof message === "string" && message ? { message } : {};
  return { txId, amount: Number(amount), from: senderAddress, to, ...note };
}

function parseTransfer(body: string, senderAddress: string): TransferInfo | undefined {
  if (!body.startsWith(TRANSFER_START)) return undefined;
  try {
    return readTransfer(JSON.parse(body) as Record<string, unknown>, senderAddress);
  } catch {
    return undefined;
  }
}

export const transferText = (transfer: TransferInfo): string => transfer.message || `Sent ${transfer.amount} NUVOT`;

export function readMessageText(body: string, senderAddress: string): TextDetails {
  const transferInfo = parseTransfer(body, senderAddress);
  if (transferInfo) return { type: "transfer", content: transferText(transferInfo), transferInfo };
  const callLinkInfo = parseCallLinkBody(body);
  if (callLinkInfo) return { type: "callLink", content: callLinkLabel(callLinkInfo), callLinkInfo };
  return { type: "text", content: body };
}
