/**
 * The signed-in account's chat database, with all that reads and writes it. Events are stored by `eventWriter`, own messages by
 * `outbox`.
 */
export { closeChatDb, deleteChatDb, getChatDb, initChatDb, isChatDbReady, readUserAliases, ChatDbKit } from "./kit";
