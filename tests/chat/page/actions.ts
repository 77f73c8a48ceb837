/** What a person does in a conversation, through the operations that its screen uses. */
import { useAuthStore } from "#entities/auth/index";
import { getMatrixClientService } from "#entities/chat/matrix/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { hexEncodeName } from "#shared/lib/hexName";

const kit = () => useChatStore().getDbKit();
const own = (roomId: string) => ({ roomId, senderId: useAuthStore().address! });

export async function say(roomId: string, content: string, replyTo?: DisplayMessage) {
  const { id = "", senderId = "", type = "text" } = replyTo ?? {};
  const quote = replyTo && { replyTo: { id, senderId, type, content: replyTo.content } };
  const payload = { content, ...(replyTo && { replyToEventId: id }) };
  await kit().syncEngine.submit({ ...own(roomId), content, ...quote }, "send_message", payload);
}

export const edit = (roomId: string, id: string, text: string) => kit().syncEngine.submitEdit(roomId, id, text);

export async function deleteForAll(roomId: string, eventId: string) {
  await kit().eventWriter.writeRedaction({ roomId, redactedEventId: eventId });
  await kit().syncEngine.enqueue("delete_message", roomId, { eventId });
}

export const react = (roomId: string, id: string, emoji: string) =>
  getMatrixClientService().sendReaction(roomId, id, emoji);

export async function ask(roomId: string, question: string, ...options: string[]) {
  const pollInfo = { question, options: options.map((text, i) => ({ id: `opt-${i}`, text })), votes: {} };
  const message = { ...own(roomId), type: "poll", content: question, pollInfo } as const;
  await kit().syncEngine.submit(message, "send_poll", { question, options });
}

export const vote = (roomId: string, pollEventId: string, optionId: string) =>
  kit().syncEngine.enqueue("vote_poll", roomId, { pollEventId, optionId });

export const endPoll = (roomId: string, pollEventId: string) =>
  getMatrixClientService().sendPollEnd(roomId, {
    "m.relates_to": { rel_type: "m.reference", event_id: pollEventId },
    "org.matrix.msc1767.text": "Poll ended",
  });

export async function sendFile(roomId: string, name: string, text: string) {
  const file = new File([text], name, { type: "text/plain" });
  const { type, size } = file;
  const localBlobUrl = URL.createObjectURL(file);
  const fileInfo = { name, type, size, url: localBlobUrl };
  const message = { ...own(roomId), type: "file", content: name, fileInfo, localBlobUrl } as const;
  const payload = { fileName: name, mimeType: type, msgtype: "m.file" } as const;
  await kit().syncEngine.submit(message, "send_file", payload, file);
}

/** Downloads a file; what the server has of it, and what it says. */
export async function readFile({ roomId, senderId, fileInfo }: DisplayMessage) {
  const stored = await (await fetch(fileInfo!.url)).blob();
  const crypto = await useChatStore().ensureRoomCrypto(roomId);
  const { secrets } = fileInfo!;
  const key = await crypto!.decryptKey({ content: { info: { secrets } }, sender: hexEncodeName(senderId) });
  return { stored: await stored.text(), text: await (await crypto!.decryptFile(stored, key)).text() };
}

export async function createGroup(name: string, addresses: string[]) {
  const service = getMatrixClientService();
  const { room_id: roomId } = await service.createRoom({
    name,
    invite: addresses.map((address) => service.matrixId(hexEncodeName(address).toLowerCase())),
    // every member publishes keys
    power_level_content_override: { events: { "m.room.encryption": 0 } },
  });
  return roomId;
}

export const join = (roomId: string) => useChatStore().acceptInvite(roomId);

/** Shows a conversation, as its screen does. */
export async function open(roomId: string) {
  const chat = useChatStore();
  chat.setActiveRoom(roomId);
  await chat.loadRoomMessages(roomId, { waitForSdk: true });
}
