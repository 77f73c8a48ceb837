/** Messages that an earlier version of the application kept; shown as long as no chat database is open. */
import { Dexie } from "dexie";
import { FORMER_MESSAGE_CACHE, humanizeHexIds } from "#entities/chat/messages/index";
import type { CallInfo, DisplayMessage } from "#entities/chat/types";
import { setMessages } from "./messagesInMemory";
import type { ChatState } from "./state";

/** That version told calls in words only. */
function callIn(text: string): CallInfo | undefined {
  const missed = /^missed (voice |video )?call/i.test(text);
  if (!missed && !/^(voice call|video call|call with )/i.test(text)) return undefined;
  return { callType: /video/i.test(text) ? "video" : "voice", missed };
}

function restore(message: DisplayMessage): DisplayMessage {
  const content = /@[0-9a-f]{20,}:/i.test(message.content) ? humanizeHexIds(message.content) : message.content;
  const callInfo = message.type === "system" ? (message.callInfo ?? callIn(content)) : undefined;
  return { ...message, content, ...(callInfo && { callInfo }) };
}

/** Gives the age of what is shown, in milliseconds; 0 when the chat database serves the room or nothing was kept. */
export async function loadCachedMessages(state: ChatState, roomId: string): Promise<number> {
  const isServed = () => !!state.chatDbKitRef.value || !!state.messages.value.get(roomId)?.length;
  if (isServed()) return 0;
  const cache = new Dexie(FORMER_MESSAGE_CACHE.name);
  try {
    if (!(await Dexie.exists(FORMER_MESSAGE_CACHE.name))) return 0;
    await cache.open(); // as it is, whatever its version
    const messages: DisplayMessage[] = await cache.table("messages").where({ roomId }).toArray();
    const sent = messages.filter(({ status }) => status !== "sending" && status !== "failed");
    if (!sent.length || isServed()) return 0;
    setMessages(state, roomId, sent.map(restore));
    const cachedAt = Number(localStorage.getItem(`merelin-cache-ts:${roomId}`));
    return cachedAt ? Date.now() - cachedAt : Infinity;
  } catch (error) {
    console.warn("[chat-store] loadCachedMessages failed:", error);
    return 0;
  } finally {
    cache.close();
  }
}
