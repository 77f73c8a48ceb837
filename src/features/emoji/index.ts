/** The emoji picker, which is loaded when it is first shown. Open and close it with `show`. */
import { lazyComponent, cancelableLoading } from "#shared/lib/loading/lazyComponent";

export const EmojiPicker = lazyComponent(() => import("./EmojiPicker.vue"), cancelableLoading);
export type { GifItem } from "./gifs/gifService";
