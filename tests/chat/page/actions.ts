/** Actions for tests, in addition to those of the messenger. */
import * as actions from "#entities/chat/actions/index";
import { localToMessages } from "#entities/chat/db/index";
import { drafts } from "#entities/chat/drafts/index";
import { fileOf } from "#entities/chat/files/index";
import { fetchMedia, getMatrixClientService } from "#entities/chat/matrix/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { hexEncodeName } from "#entities/platform/hexName";

export * from "#entities/chat/actions/index";
export { saveMessageFile } from "#entities/chat/files/index";

export const sendFile = (roomId: string, name: string, text: string) =>
  actions.sendBatch(roomId, [{ file: new File([text], name, { type: "text/plain" }) }]);

/** The file as stored on the server, and its decrypted text. */
export async function readFile(message: DisplayMessage) {
  const url = await fileOf(message).load();
  const stored = await fetchMedia(message.fileInfo!.url, useChatStore().accountAddress);
  return { stored: await stored.text(), text: url && (await (await fetch(url)).text()) };
}

export async function createGroup(name: string, addresses: string[]) {
  const service = getMatrixClientService();
  const { room_id: roomId } = await service.createRoom({
    name,
    invite: addresses.map((address) => service.matrixId(hexEncodeName(address).toLowerCase())),
    // every member must be able to publish keys
    power_level_content_override: { events: { "m.room.encryption": 0 } },
  });
  return roomId;
}

/** Deletes messages with this text for all members. */
export async function remove(roomId: string, text: string): Promise<void> {
  const { messages } = useChatStore().getDbKit();
  const rows = localToMessages(await messages.getMessages(roomId, 1000));
  await actions.removeMessages(
    rows.filter(({ content }) => content === text),
    true,
  );
}

export const keepDraft = (roomId: string, text: string) => drafts.set(roomId, text);

export const join = (roomId: string) => useChatStore().acceptInvite(roomId);

/** Opens a conversation, as its screen does. */
export async function open(roomId: string) {
  const chat = useChatStore();
  chat.setActiveRoom(roomId);
  await chat.loadRoomMessages(roomId, { waitForSdk: true });
}
