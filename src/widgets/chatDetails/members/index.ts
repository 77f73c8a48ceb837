/** The members of a group, for its details. */
export { default as DeleteGroupDialog } from "./DeleteGroupDialog.vue";
export { default as MemberList } from "./MemberList.vue";
