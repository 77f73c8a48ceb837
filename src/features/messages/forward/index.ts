export { default as ForwardPicker } from "./ForwardPicker.vue";
