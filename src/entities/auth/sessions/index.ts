export { accountDatabases } from "./accountDatabases";
export { BackgroundSync } from "./backgroundSync";
export { leavers } from "./leavers";
export { MAX_SESSIONS, SessionManager, type AccountSession } from "./sessionManager";
export { stayUntil, whenTabsLeft } from "./tabsOfAccount";
export { migrateSessions } from "./migrateSessions";
