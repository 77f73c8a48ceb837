export { default as RetryButton } from "./RetryButton.vue";
