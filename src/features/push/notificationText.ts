/** Texts for messages that a push notification announces, in the room list and in the phone's notification. */
import type { IEvent, MatrixEvent, RoomEvent } from "matrix-js-sdk";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import type { ChatStore } from "#entities/chat/store/index";
import { translate, type TextKey } from "#shared/i18n/index";
import { sleep } from "#shared/lib/async/timeout";
import { isIOS } from "#shared/native/platform";
import { PushData } from "#shared/native/pushData";

type Event = Partial<IEvent>;

/** The sync usually delivers the event within this time. Otherwise it is fetched. */
const TARGETED_FETCH_GRACE_MS = 500;
const MAX_WAIT_MS = 15_000;

const MEDIA = new Map<string, TextKey>([
  ["m.image", "push.photo"],
  ["m.video", "push.video"],
  ["m.audio", "push.voiceMessage"],
]);

/** The text in the room list for a message that is known only from a push notification. */
export function formatBody({ msgtype, body }: { msgtype: string; body: string }): string {
  const media = MEDIA.get(msgtype);
  if (media) return translate(media);
  return msgtype === "m.file" ? `${translate("push.file")} ${body}` : body;
}

/** Whether the event has a text that people can read. A long Base64 text is taken for an encrypted message. */
function isReadable({ type, content }: Event): boolean {
  const body: unknown = content?.body;
  const isText = typeof body === "string" && !!body && !/^[a-z0-9+/]{50,}={0,2}$/i.test(body);
  return type === "m.room.message" && content?.msgtype !== "m.encrypted" && isText;
}

/**
 * Replaces the general text of the phone's notification by that of the message. Skips encrypted messages, whose text
 * must not appear there.
 */
export async function tryDecryptAndReplace(chat: ChatStore, roomId: string, eventId: string): Promise<void> {
  if (isIOS) return; // iOS doesn't allow changing delivered notifications
  try {
    const event = await findEvent(chat, roomId, eventId);
    const message = event && isReadable(event) && (await chat.readMessage(event, roomId));
    if (!message) return;
    const body = chat.formatPreview(message, { isGroup: false }, translate); // the sender's name is the title
    const title = chat.getDisplayName(addressFromMatrixId(event.sender ?? "")) || translate("push.unknownSender");
    if (body && !chat.closeSignal.aborted) await PushData.replaceNotificationContent({ roomId, eventId, title, body });
  } catch (error) {
    if (!chat.closeSignal.aborted) console.warn("[PushService] Decrypt failed, keeping native notification:", error);
  }
}

async function findEvent(chat: ChatStore, roomId: string, eventId: string): Promise<Event | undefined> {
  const find = () => chat.service.getRoom(roomId)?.findEventById(eventId)?.event;
  if (find()) return find();
  await sleep(TARGETED_FETCH_GRACE_MS, chat.closeSignal);
  return find() ?? (await chat.service.fetchRoomEvent(roomId, eventId)) ?? find() ?? waitForEvent(chat, eventId);
}

/** For when the event can't be fetched: the sync delivers it once there is a connection. */
function waitForEvent(chat: ChatStore, eventId: string): Promise<Event | undefined> {
  return new Promise((resolve) => {
    const { client } = chat.service;
    const onEvent = (event: MatrixEvent) => event.getId() === eventId && end(event.event);
    const timer = setTimeout(() => end(), MAX_WAIT_MS);
    function end(event?: Event): void {
      clearTimeout(timer);
      client?.off("Room.timeline" as RoomEvent.Timeline, onEvent);
      resolve(event);
    }
    client?.on("Room.timeline" as RoomEvent.Timeline, onEvent);
  });
}
