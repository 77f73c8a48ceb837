/** The problem reports that an account has sent from this device. They survive a logout, so that the user can still close them. */
import { shallowRef, triggerRef } from "vue";
import { useStoredValue } from "#shared/lib/storage/storedValue";

export type IssueState = "open" | "closed";
export interface OwnReport {
  number: number;
  title: string;
  /** ISO 8601 */
  createdAt: string;
  lastKnownState: IssueState;
}

const record = (address: string) => useStoredValue<unknown>(`bug-report-mine:${address}`);
/** Triggered by every change, since the stored value is not reactive. */
const changes = shallowRef(0);

export function readOwnReports(address: string): OwnReport[] {
  void changes.value;
  const stored = address ? record(address).value : [];
  if (!Array.isArray(stored)) return [];
  return stored.filter((entry) => typeof entry?.number === "number" && typeof entry.title === "string");
}

export function writeOwnReports(address: string, reports: OwnReport[]): void {
  record(address).setLSValue(reports);
  triggerRef(changes);
}

export function addOwnReport(address: string, { number, title }: { number: number; title: string }): void {
  const reports = readOwnReports(address);
  if (!address || reports.some((report) => report.number === number)) return;
  writeOwnReports(address, [
    { number, title, createdAt: new Date().toISOString(), lastKnownState: "open" },
    ...reports,
  ]);
}

export function updateOwnReportState(address: string, number: number, lastKnownState: IssueState): void {
  const change = (report: OwnReport) => (report.number === number ? { ...report, lastKnownState } : report);
  writeOwnReports(address, readOwnReports(address).map(change));
}

const REPORT_CHECK_INTERVAL_MS = 2 * 86_400_000;
const lastCheck = () => useStoredValue<unknown>("bug-report-status:last-checked-at");

/** Users are asked about their open reports every two days. */
export const isBugStatusDue = (): boolean => Date.now() - (Number(lastCheck().value) || 0) > REPORT_CHECK_INTERVAL_MS;
export const markBugStatusChecked = (): void => void lastCheck().setLSValue(Date.now());
