export { accountDatabases } from "./accountDatabases";
export { BackgroundSync } from "./backgroundSync";
export { pendingLogouts } from "./pendingLogouts";
export { MAX_SESSIONS, SessionManager, type AccountSession } from "./sessionManager";
export { holdChatLock, waitForChatTabs } from "./chatTabs";
export { migrateSessions } from "./migrateSessions";
