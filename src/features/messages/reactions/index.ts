export { default as QuickReactions } from "./QuickReactions.vue";
export { toggleReaction } from "./toggleReaction";
