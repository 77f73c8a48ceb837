/** The one picker of emoji. It comes when it is first opened: mount it with `v-if` or keep it, and drive it by `show`. */
import { lazyComponent, cancelableLoading } from "#shared/lib/loading/lazyComponent";

export const EmojiPicker = lazyComponent(() => import("./EmojiPicker.vue"), cancelableLoading);
export type { GifItem } from "./gifs/gifService";
