/** The people of a group in its details. */
export { default as DeleteGroupDialog } from "./DeleteGroupDialog.vue";
export { default as MemberList } from "./MemberList.vue";
