import { effectScope, watch } from "vue";
import { useChatStore, type ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { useConnectivity } from "#shared/lib/page/connectivity";
import { createMessageFile, type MessageFile } from "./messageFile";

/** The key of a message's file. It stays the same when an own message is sent. */
export const mediaKeyOf = ({ id, _key = id }: Pick<DisplayMessage, "id" | "_key">): string => _key;

type Files = Map<string, ReturnType<typeof createMessageFile>>;
const accounts = new WeakMap<ChatStore, Files>();

function filesOf(chat: ChatStore): Files {
  const known = accounts.get(chat);
  if (known) return known;
  const files: Files = new Map();
  accounts.set(chat, files);
  const scope = effectScope(true);
  const { isOnline } = useConnectivity();
  // `syncState` may not change during a short connection loss, so this also checks the browser's state
  const isConnected = () => isOnline.value && (chat.syncState === "PREPARED" || chat.syncState === "SYNCING");
  const resumeAll = (connected: boolean) => {
    if (connected) for (const { resume } of files.values()) resume();
  };
  scope.run(() => watch(isConnected, resumeAll));
  chat.closeSignal.addEventListener("abort", () => {
    scope.stop();
    for (const { close } of files.values()) close();
    files.clear();
  });
  return files;
}

/**
 * The reactive state of a message's file. Call this in a `computed` with the current message, so that the state follows when
 * the message has been sent.
 */
export function fileOf(message: DisplayMessage): MessageFile {
  const chat = useChatStore();
  const files = filesOf(chat);
  const key = mediaKeyOf(message);
  const entry = files.get(key) ?? createMessageFile(chat, message);
  files.set(key, entry);
  entry.update(message);
  return entry.file;
}
