/** Voice messages in the player: a tap starts or pauses one, and what follows unheard in the conversation plays after it. */
import { onScopeDispose, watch } from "vue";
import { useLiveQuery } from "#entities/chat/db/index";
import { fileOf, mediaKeyOf } from "#entities/chat/files/index";
import { useChatStore, type ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { useAudioPlayer } from "./audioPlayer";

const { player, play, pause, stop, setOnEnded } = useAudioPlayer();

/** Others' audio files are shown as files. */
export const isVoiceNote = ({ type, fileInfo, deleted }: DisplayMessage): boolean =>
  type === "audio" && !!fileInfo && fileInfo.isVoice !== false && !deleted;

/** The one that was asked for last: while its file was loading, the user may have changed their mind. */
let wanted: string | undefined;

async function start(chat: ChatStore, message: DisplayMessage): Promise<void> {
  const key = (wanted = mediaKeyOf(message));
  const file = fileOf(message);
  const wasDamaged = player.currentMessageId === key && player.failure === "damaged";
  // without a pause when it is there: the browser has to see that a tap starts it
  const objectUrl = wasDamaged ? await file.retry() : (file.url ?? (await file.load()));
  if (!objectUrl || wanted !== key) return;
  const { id, roomId, fileInfo } = message;
  await play({ messageId: key, roomId, objectUrl, duration: fileInfo?.duration ?? 0 });
  if (player.currentMessageId === key && player.state === "playing") await chat.chatDbKitRef?.listened.markListened(id);
}

export async function toggleVoiceNote(chat: ChatStore, message: DisplayMessage): Promise<void> {
  const isOn = player.currentMessageId === mediaKeyOf(message) && ["loading", "playing"].includes(player.state);
  if (isOn) pause();
  else await start(chat, message);
}

async function playNext(chat: ChatStore, endedKey: string): Promise<void> {
  const { messages } = chat.timeline;
  const ended = messages.findIndex((message) => mediaKeyOf(message) === endedKey);
  const later = ended < 0 ? [] : messages.slice(ended + 1).filter(isVoiceNote);
  const heard = await chat.getDbKit().listened.getListenedSet(later.map(({ id }) => id));
  const next = later.find(({ id }) => !heard.has(id));
  if (next && wanted === endedKey) await start(chat, next);
}

/** For the window with the conversation: plays on there, and stops when the conversation is left or the message deleted. */
export function useVoiceNotes(): void {
  const chat = useChatStore();
  const end = () => {
    wanted = undefined;
    stop();
  };
  setOnEnded((key) => void playNext(chat, key));
  watch(() => chat.activeRoomId, end);
  const { data: isDeleted } = useLiveQuery(
    async () => !!(await chat.chatDbKitRef?.messages.isDeleted(player.currentMessageId ?? "")),
    () => player.currentMessageId,
    false,
  );
  watch(isDeleted, (deleted) => deleted && end());
  onScopeDispose(() => {
    setOnEnded(undefined);
    end();
  });
}
