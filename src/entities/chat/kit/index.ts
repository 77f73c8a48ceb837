/**
 * The signed-in account's chat database, joined with what works on it. Events reach it through `eventWriter`, own messages
 * through `outbox`.
 */
export { closeChatDb, deleteChatDb, getChatDb, initChatDb, isChatDbReady, readUserAliases, ChatDbKit } from "./kit";
