/** Finding conversations, people and messages. */
import { laterComponent } from "#shared/lib/loading/lazyComponent";
import ScreenLoading from "#shared/ui/ScreenLoading.vue";

export const ContactSearch = laterComponent(() => import("./ContactSearch.vue"), ScreenLoading);
export const ChatSearch = laterComponent(() => import("./room/ChatSearch.vue"));
