/** Making a group and filling it with people. */
export { default as InvitationsBar } from "./InvitationsBar.vue";
export { default as PeoplePicker } from "./PeoplePicker.vue";
