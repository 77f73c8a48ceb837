/** The vocabulary of messages that engine, state and views share, and the rules for their texts. */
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
 * Begins the error of a send that would have to leave in clear although its room must be encrypted; " — " and the name of
 * the sending step follow.
 */
export const ENCRYPTION_REQUIRED_ERROR = "encryption required but peer keys unavailable";
