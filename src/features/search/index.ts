/** Finding conversations, people and messages. */
export { default as ContactSearch } from "./ContactSearch.vue";
export { default as ChatSearch } from "./room/ChatSearch.vue";
