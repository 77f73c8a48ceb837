/** Actions on messages: the context menu and the dialog for deleting. */
export { default as DeleteDialog } from "./DeleteDialog.vue";
export { default as MessageMenu } from "./MessageMenu.vue";
export { isOwn, useMayWrite } from "./messageRights";
export { shownText } from "./shownText";
