import type { InjectionKey } from "vue";
import type { DisplayMessage } from "#entities/chat/types";

/** Opens a picture in the media viewer. Where a conversation does not provide this, pictures are not clickable. */
export const openMediaKey: InjectionKey<(message: DisplayMessage) => void> = Symbol("open media");
