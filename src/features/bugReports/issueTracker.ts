/** Requests to the REST interface of the issue tracker. */
import { serverUrl, settings } from "#shared/config/settings";

const REQUEST_TIMEOUT_MS = 60_000;

export const issueTrackerHeaders = (token: string): Record<string, string> => ({
  ...(token && { Authorization: `Bearer ${token}` }), // without a token, the request goes to a proxy that adds one
  Accept: "application/vnd.github+json",
  "Content-Type": "application/json",
  "X-GitHub-Api-Version": "2022-11-28",
});

/** `path` is relative to the repository for reports. Rejects only if there is no response. */
export const requestTracker = (method: string, path: string, body: object): Promise<Response> =>
  fetch(`${serverUrl(settings.issueTracker)}/repos/${settings.issueRepository}/${path}`, {
    method,
    headers: issueTrackerHeaders(settings.issueTrackerToken),
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  });
