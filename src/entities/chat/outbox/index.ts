/** The outbox keeps operations in the chat database until they are carried out at the home server. */
export { submitEdit } from "./edits";
export { EVERYBODY, recipientsOf } from "./unapprovedRecipients";
export { isSentUnencrypted } from "./unencryptedRooms";
export { toggleReaction } from "./reactions";
export { isRefusal } from "./sendFailures";
export { Outbox, withContent, type Submission } from "./outbox";
export { useUnsentCounts } from "./unsentCounts";
export { MAX_FILE_SIZE_BYTES } from "./uploadFile";
export { submitPollEnd, submitVote } from "./votes";
