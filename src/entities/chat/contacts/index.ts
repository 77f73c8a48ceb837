/** Finding people, and the conversation with each of them. */
export { parseDirectoryUser } from "./userSearch";
export { useContacts, type AddByNicknameResult } from "./useContacts";
