/** Finding conversations, people and messages. */
import { laterComponent } from "#shared/lib/laterComponent";

export { default as ContactSearch } from "./ContactSearch.vue";
export const ChatSearch = laterComponent(() => import("./room/ChatSearch.vue"));
