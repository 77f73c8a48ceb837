import { beforeEach, expect, test, vi } from "vitest";
import { settings } from "#shared/config/settings";
import { DEFAULT_CALL_DIAGNOSTICS } from "#shared/native/callDiagnostics";
import { buildIssueBody, makeIssueTitle, reporterHash } from "./reportText";

const stored = new Map<string, string>();
beforeEach(() => {
  stored.clear();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
});

const address = "PQfXa9wLmNbcRtYuZkHgFdSeWqVxTjBnKM";
const environment = {
  platform: "web" as const,
  appVersion: "",
  buildNumber: "",
  webViewVersion: "156.0",
  osVersion: "",
  deviceModel: "",
  screen: "1080×2400 @2.625x",
  locale: "en",
  networkType: "4g",
  torStatus: "n/a",
  matrixReady: false,
  currentRoute: "ChatPage",
  uptime: "3m 7s",
  memoryMb: "14/3586",
  userAgent: "Browser | 1",
};

test("a title is cut after 100 characters without splitting an emoji", () => {
  expect(makeIssueTitle("web", "a".repeat(94))).toBe(`[web] ${"a".repeat(94)}`);
  expect(makeIssueTitle("android", "a".repeat(95))).toBe(`[android] ${"a".repeat(89)}…`);
  expect(makeIssueTitle("web", `${"a".repeat(92)}🙂 and on`)).toBe(`[web] ${"a".repeat(92)}…`);
});

test("a report contains the known data, and a hash in place of the account", () => {
  const calls = { ...DEFAULT_CALL_DIAGNOSTICS, inviteHistory: [{ callId: "", deliveryLatencyMs: 7, expired: true }] };
  const body = buildIssueBody({
    description: "It broke",
    environment,
    pictures: [{ content: "", url: "https://x/1.jpg" }],
    address,
    calls,
  });
  expect(body).toContain(`<!-- reporter:${reporterHash(address)} -->\n\n## Description\nIt broke\n\n## Environment\n`);
  expect(body).toContain("| Version | n/a |\n| Build | n/a |\n| WebView | 156.0 |");
  expect(body).toContain("## Screenshots\n![screenshot](https://x/1.jpg)\n\n## Call diagnostics\n");
  expect(body).toContain("| 1 | `(none)` | 7 | yes |");
  expect(buildIssueBody({ description: "", environment, pictures: [], address: "" })).not.toMatch(
    /reporter|Screenshots/,
  );

  const here = reporterHash(address);
  expect(reporterHash(address)).toBe(here);
  stored.clear();
  expect(reporterHash(address), "on another device").not.toBe(here);
});

test("reports and releases use different repositories", () => {
  expect(settings.latestRelease).not.toContain(`/${settings.issueRepository}/`);
});
