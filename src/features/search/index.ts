/** Finding conversations, people and messages. */
import { laterComponent } from "#shared/lib/laterComponent";

export const ContactSearch = laterComponent(() => import("./ContactSearch.vue"));
export const ChatSearch = laterComponent(() => import("./room/ChatSearch.vue"));
