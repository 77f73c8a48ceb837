/** What the tests do in a conversation beside the product's own actions. */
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

/** What the server has of a file, and what it says. */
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
    // every member publishes keys
    power_level_content_override: { events: { "m.room.encryption": 0 } },
  });
  return roomId;
}

/** By everybody's devices. */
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

/** Shows a conversation, as its screen does. */
export async function open(roomId: string) {
  const chat = useChatStore();
  chat.setActiveRoom(roomId);
  await chat.loadRoomMessages(roomId, { waitForSdk: true });
}
