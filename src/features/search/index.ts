/** Finding conversations, people and messages. */
export { default as ContactSearch } from "./ContactSearch.vue";
