/** What a room is called and looks like, wherever it is shown, and what a person does with rooms as a whole. */
export { default as RoomAvatar } from "./RoomAvatar.vue";
export { peerOf, roomTitle } from "./roomTitle";
