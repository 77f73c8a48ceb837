/** Plays and pauses voice messages. After one ends, the next unheard one in the conversation follows. */
import { onScopeDispose, watch } from "vue";
import { useLiveQuery } from "#entities/chat/db/index";
import { fileOf, mediaKeyOf } from "#entities/chat/files/index";
import { useChatStore, type ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { useAudioPlayer } from "./audioPlayer";

const { player, play, pause, stop, setOnEnded } = useAudioPlayer();

/** Other audio files are shown as files. */
export const isVoiceNote = ({ type, fileInfo, deleted }: DisplayMessage): boolean =>
  type === "audio" && !!fileInfo && fileInfo.isVoice !== false && !deleted;

/** Key of the last message that was started. The user may start another one while a file is loading. */
let requestedKey: string | undefined;

async function start(chat: ChatStore, message: DisplayMessage): Promise<void> {
  const key = mediaKeyOf(message);
  requestedKey = key;
  const file = fileOf(message);
  const wasDamaged = player.currentMessageId === key && player.failure === "damaged";
  // no `await` if the file is loaded: browsers play only in the handler of a tap
  const objectUrl = wasDamaged ? await file.retry() : (file.url ?? (await file.load()));
  if (!objectUrl || requestedKey !== key) return;
  const { id, roomId, fileInfo } = message;
  await play({ messageId: key, roomId, objectUrl, duration: fileInfo?.duration ?? 0 });
  if (player.currentMessageId === key && player.state === "playing") await chat.chatDbKitRef?.listened.markListened(id);
}

export async function toggleVoiceNote(chat: ChatStore, message: DisplayMessage): Promise<void> {
  const isPlaying = player.currentMessageId === mediaKeyOf(message) && ["loading", "playing"].includes(player.state);
  if (isPlaying) pause();
  else await start(chat, message);
}

async function playNext(chat: ChatStore, endedKey: string): Promise<void> {
  const { messages } = chat.timeline;
  const ended = messages.findIndex((message) => mediaKeyOf(message) === endedKey);
  const followingNotes = ended < 0 ? [] : messages.slice(ended + 1).filter(isVoiceNote);
  const heard = await chat.getDbKit().listened.getListenedSet(followingNotes.map(({ id }) => id));
  const next = followingNotes.find(({ id }) => !heard.has(id));
  if (next && requestedKey === endedKey) await start(chat, next);
}

/** Plays the next messages while a conversation is shown. Stops when it is closed or the message is deleted. */
export function useVoiceNotes(): void {
  const chat = useChatStore();
  const end = () => {
    requestedKey = undefined;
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
