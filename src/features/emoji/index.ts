/** The one picker of emoji. It comes when it is first opened: mount it with `v-if` or keep it, and drive it by `show`. */
import { laterComponent, nothingYet } from "#shared/lib/loading/lazyComponent";

export const EmojiPicker = laterComponent(() => import("./EmojiPicker.vue"), nothingYet);
export type { GifItem } from "./gifs/gifService";
