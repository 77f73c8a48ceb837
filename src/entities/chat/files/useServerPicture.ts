import { computed, shallowReactive, watch, type ComputedRef } from "vue";
import { thumbnailKey } from "#entities/chat/media/index";
import { useChatStore, type ChatStore } from "#entities/chat/store/index";
import { loadThumbnail, type Thumbnail } from "./thumbnails";

class Pictures {
  /** By their keys in the media cache. Empty if there is no picture. */
  readonly urls = shallowReactive(new Map<string, string>());
  private readonly loading = new Set<string>();

  constructor(private readonly chat: ChatStore) {
    chat.closeSignal.addEventListener("abort", () => this.urls.forEach((url) => URL.revokeObjectURL(url)));
  }

  async load(key: string, picture: Thumbnail): Promise<void> {
    if (this.urls.get(key) || this.loading.has(key)) return;
    this.loading.add(key);
    const url = await loadThumbnail(this.chat, picture);
    this.loading.delete(key);
    if (url && this.chat.closeSignal.aborted) URL.revokeObjectURL(url);
    else this.urls.set(key, url ?? "");
  }
}

const accounts = new WeakMap<ChatStore, Pictures>();

function picturesOf(chat: ChatStore): Pictures {
  const pictures = accounts.get(chat) ?? new Pictures(chat);
  accounts.set(chat, pictures);
  return pictures;
}

/**
 * The URL of a picture at the home server that is not the file of a message, such as the avatar of a group. Undefined while it
 * is loading, and empty if there is none: then it is requested again when the connection is back.
 */
export function useServerPicture(getPicture: () => Thumbnail | "" | undefined): ComputedRef<string | undefined> {
  const chat = useChatStore();
  const pictures = picturesOf(chat);
  const isConnected = () => chat.syncState === "PREPARED" || chat.syncState === "SYNCING";
  const key = computed(() => {
    const picture = getPicture();
    return picture ? thumbnailKey(picture.url, picture.side) : "";
  });
  const load = () => {
    if (key.value) void pictures.load(key.value, getPicture() as Thumbnail);
  };
  watch([key, isConnected], load, { immediate: true });
  return computed(() => pictures.urls.get(key.value));
}
