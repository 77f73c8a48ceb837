/** The REST interface of the tracker. */
import { serverUrl, settings } from "#shared/config/settings";

const LIMIT_MS = 60_000;

export const issueTrackerHeaders = (token: string): Record<string, string> => ({
  ...(token && { Authorization: `Bearer ${token}` }), // a relay may hold the key instead
  Accept: "application/vnd.github+json",
  "Content-Type": "application/json",
  "X-GitHub-Api-Version": "2022-11-28",
});

/** Rejects without an answer. `path`: within the repository that takes the reports. */
export const askTracker = (method: string, path: string, body: object): Promise<Response> =>
  fetch(`${serverUrl(settings.issueTracker)}/repos/${settings.issueRepository}/${path}`, {
    method,
    headers: issueTrackerHeaders(settings.issueTrackerToken),
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(LIMIT_MS),
  });
