/** Finds people, and opens the conversation with one of them. */
export { parseDirectoryUser } from "./userSearch";
export { useContacts, type AddByNicknameResult } from "./useContacts";
