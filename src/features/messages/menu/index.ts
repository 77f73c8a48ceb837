/** What can be done with messages, one by one and together. */
export { default as DeleteDialog } from "./DeleteDialog.vue";
export { default as MessageMenu } from "./MessageMenu.vue";
export { isOwn, useMayWrite } from "./messageRights";
export { shownText } from "./shownText";
