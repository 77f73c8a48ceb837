/** Functions for the contents of messages, shared by the database, the store and the views. */
export * from "./callLink";
export { firstLink, isSafeUrl, linkTarget, parsePostLink, trimLink, type PostLinkInfo } from "./links";
export * from "./media";
export * from "./names";
export * from "./placeholder";
export * from "./quotes";
export { searchText } from "./searchText";
export { segmentMessageText } from "./segments";
export { shownStatus } from "./shownStatus";
export * from "./systemText";
export * from "./text";

/**
 * Begins the error of a message that can't be encrypted although its room requires that. " — " and the name of the step follow.
 */
export const ENCRYPTION_REQUIRED_ERROR = "encryption required but peer keys unavailable";
