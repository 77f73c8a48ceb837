/** Problems that people report, and what became of them. The dialog and the list of reports load when they are opened. */
export { bugReportTracker } from "./bugReportTracker";
