/** The outbox: what has to be done at the home server, kept in the chat database until it is done. */
export { submitEdit } from "./edits";
export { EVERYBODY, recipientsOf } from "./unapprovedRecipients";
export { isSentUnencrypted } from "./unencryptedRooms";
export { toggleReaction } from "./reactions";
export { Outbox, withContent, type Submission } from "./outbox";
export { useUnsentCounts } from "./unsentCounts";
export { MAX_FILE_BYTES } from "./uploadFile";
export { submitPollEnd, submitVote } from "./votes";
