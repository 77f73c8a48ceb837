/** Search for conversations, people and messages. */
import { lazyComponent } from "#shared/lib/loading/lazyComponent";
import ScreenLoading from "#shared/ui/ScreenLoading.vue";

export const ContactSearch = lazyComponent(() => import("./ContactSearch.vue"), ScreenLoading);
export const ChatSearch = lazyComponent(() => import("./room/ChatSearch.vue"));
