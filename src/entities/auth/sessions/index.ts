/** The accounts that are signed in on this device: their keys, databases, unread counts and logouts. */
export { accountDatabases } from "./accountDatabases";
export { BackgroundSync } from "./backgroundSync";
export { pendingLogouts } from "./pendingLogouts";
export { MAX_SESSIONS, SessionManager, type AccountSession } from "./sessionManager";
export { holdChatLock, waitForChatTabs } from "./chatTabs";
export { migrateSessions } from "./migrateSessions";
