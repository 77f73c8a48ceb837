export { default as DropOverlay } from "./attachments/DropOverlay.vue";
export { default as MessageComposer } from "./MessageComposer.vue";
