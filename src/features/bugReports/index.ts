/** Bug reports and their states. The dialog and the list of reports are loaded when they are opened. */
export { bugReportTracker } from "./bugReportTracker";
