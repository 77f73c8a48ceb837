/** The reports that the account has sent, with their states. The user can close and reopen them. */
import { readonly, ref, shallowRef } from "vue";
import { settings } from "#shared/config/settings";
import { readOwnReports, updateOwnReportState, type IssueState } from "#entities/auth/ownReports";
import { requestTracker } from "./issueTracker";

export interface TrackedIssue {
  number: number;
  title: string;
  url: string;
  state: IssueState;
  /** ISO 8601 */
  closedAt: string | null;
  stateReason: "reopened" | "completed" | null;
}

const MAX_NOTE_LENGTH = 1000;

const allIssues = shallowRef<TrackedIssue[]>([]);
const loading = ref(false);
const sheetOpen = ref(false);

function loadAllIssues(address: string): void {
  allIssues.value = readOwnReports(address)
    .map(({ number, title, lastKnownState: state }): TrackedIssue => {
      const url = `${settings.issueRepositoryPage}/issues/${number}`;
      return { number, title, url, state, closedAt: null, stateReason: null };
    })
    .sort((a, b) => b.number - a.number);
}

interface IssueUpdate {
  /** For the log. */
  name: string;
  state: IssueState;
  stateReason: "reopened" | "completed";
  comment?: string;
}

/** Returns whether the state was changed, even if the comment failed. */
async function updateIssue(address: string, number: number, { name, state, stateReason, comment }: IssueUpdate) {
  if (!address) return false;
  const warn = (what: string, why: unknown) => console.warn(`[bug-report-tracker] ${name} ${what}`, why);
  loading.value = true;
  try {
    let isDone = false;
    try {
      const response = await requestTracker("PATCH", `issues/${number}`, { state, state_reason: stateReason });
      isDone = response.ok;
      if (!isDone) warn(`PATCH ${number} returned`, response.status);
    } catch (error) {
      warn("PATCH failed:", error);
    }
    if (comment)
      await requestTracker("POST", `issues/${number}/comments`, { body: comment }).catch((error: unknown) =>
        warn("comment failed:", error),
      );
    if (!isDone) return false;
    updateOwnReportState(address, number, state);
    const closedAt = state === "closed" ? new Date().toISOString() : null;
    allIssues.value = allIssues.value.map((issue) =>
      issue.number === number ? { ...issue, state, closedAt, stateReason } : issue,
    );
    return true;
  } finally {
    loading.value = false;
  }
}

const quote = (opening: string, note: string) => `${opening}\n\n> ${note.trim().slice(0, MAX_NOTE_LENGTH)}`;

const markUnresolved = (address: string, number: number, note: string): Promise<boolean> =>
  updateIssue(address, number, {
    name: "reopenIssue",
    state: "open",
    stateReason: "reopened",
    comment: note.trim()
      ? quote("Reporter says it is still broken:", note)
      : "Reporter reopened this via the app — the bug is not fixed.",
  });

const closeUserIssue = (address: string, number: number, note: string): Promise<boolean> =>
  updateIssue(address, number, {
    name: "closeIssue",
    state: "closed",
    stateReason: "completed",
    comment: note.trim() ? quote("Reporter closed this via the app with a note:", note) : undefined,
  });

function resetState(): void {
  allIssues.value = [];
  loading.value = false;
  sheetOpen.value = false;
}

export const bugReportTracker = () => ({
  allIssues: readonly(allIssues),
  loading: readonly(loading),
  sheetOpen: readonly(sheetOpen),
  loadAllIssues,
  markUnresolved,
  closeUserIssue,
  openSheet: () => void (sheetOpen.value = true),
  closeSheet: () => void (sheetOpen.value = false),
  resetState,
});
