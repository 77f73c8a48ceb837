import { computed, shallowReactive, watch, type ComputedRef } from "vue";
import { thumbnailKey } from "#entities/chat/media/index";
import { useChatStore, type ChatStore } from "#entities/chat/store/index";
import { loadThumbnail, type Thumbnail } from "./thumbnails";

class Pictures {
  /** By the names that they have in the media cache. */
  readonly urls = shallowReactive(new Map<string, string>());
  private readonly coming = new Set<string>();

  constructor(private readonly chat: ChatStore) {
    chat.closeSignal.addEventListener("abort", () => this.urls.forEach((url) => URL.revokeObjectURL(url)));
  }

  async load(key: string, picture: Thumbnail): Promise<void> {
    if (this.urls.get(key) || this.coming.has(key)) return;
    this.coming.add(key);
    const url = await loadThumbnail(this.chat, picture);
    this.coming.delete(key);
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
 * A picture at the home server that is no message's file: that of a group or of a linked page. Not set while it is on its
 * way, and empty where there is none; then it is asked for again when the connection comes back.
 */
export function useServerPicture(getPicture: () => Thumbnail | "" | undefined): ComputedRef<string | undefined> {
  const chat = useChatStore();
  const pictures = picturesOf(chat);
  const isConnected = () => chat.syncState === "PREPARED" || chat.syncState === "SYNCING";
  const key = computed(() => {
    const picture = getPicture();
    return picture ? thumbnailKey(picture.url, picture.side) : "";
  });
  watch([key, isConnected], () => key.value && void pictures.load(key.value, getPicture() as Thumbnail), {
    immediate: true,
  });
  return computed(() => pictures.urls.get(key.value));
}
