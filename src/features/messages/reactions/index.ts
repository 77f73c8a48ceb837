/** Reacting to a message, from wherever it is done. */
export { default as QuickReactions } from "./QuickReactions.vue";
export { toggleReaction } from "./toggleReaction";
