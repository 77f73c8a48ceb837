/** Creating groups, and inviting people to them. */
export { default as InvitationsBar } from "./InvitationsBar.vue";
export { default as PeoplePicker } from "./PeoplePicker.vue";
