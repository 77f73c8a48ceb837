/** Formats title and text of a report for the issue tracker. */
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, randomBytes, utf8ToBytes } from "@noble/hashes/utils.js";
import { useStoredValue } from "#shared/lib/storage/storedValue";
import type { CallDiagnostics } from "#shared/native/callDiagnostics";
import type { BugReportEnvironment } from "./environment";
import type { ReportPicture } from "./pictures";

const MAX_TITLE_LENGTH = 100;

/** Links the reports of one account without revealing it. The secret prevents a search for the hash of known addresses. */
export function reporterHash(address: string): string {
  if (!address) throw new Error("address is required");
  const { value, setLSValue } = useStoredValue("bug-report-secret", "");
  const secret = value || bytesToHex(randomBytes(32));
  if (!value) setLSValue(secret);
  return bytesToHex(sha256(utf8ToBytes(`kavro-bug-reporter:${secret}:${address}`)).subarray(0, 8));
}

/** Cuts after `length` UTF-16 code units, without half an emoji at the end. */
export function cutText(text: string, length: number): string {
  return text.slice(0, length).replace(/[\ud800-\udbff]$/, "");
}

export function makeIssueTitle(platform: string, description: string): string {
  const prefix = `[${platform}] `;
  const line = description.replace(/\s+/g, " ");
  const maxLength = MAX_TITLE_LENGTH - prefix.length;
  return prefix + (line.length > maxLength ? `${cutText(line, maxLength - 1)}…` : line);
}

const yesNo = (value: boolean) => (value ? "yes" : "no");
const table = (rows: Record<string, string | number>) => [
  "| Field | Value |",
  "|-------|-------|",
  ...Object.entries(rows).map(([name, value]) => `| ${name} | ${String(value).replaceAll("|", "\\|") || "n/a"} |`),
];

interface ReportParts {
  description: string;
  environment: BugReportEnvironment;
  /** Pictures without a URL are included as Base64 text. */
  pictures: ReportPicture[];
  /** Address of the account, or empty. */
  address: string;
  calls?: CallDiagnostics;
}

export function buildIssueBody({ description, environment: device, pictures, address, calls }: ReportParts): string {
  const lines = address ? [`<!-- reporter:${reporterHash(address)} -->`, ""] : [];
  lines.push("## Description", description, "", "## Environment");
  lines.push(
    ...table({
      Platform: device.platform,
      Version: device.appVersion,
      Build: device.buildNumber,
      WebView: device.webViewVersion,
      OS: device.osVersion,
      Device: device.deviceModel,
      Screen: device.screen,
      Locale: device.locale,
      Network: device.networkType,
      Tor: device.torStatus,
      Matrix: device.matrixReady ? "ready" : "not ready",
      Route: `\`${device.currentRoute}\``,
      Uptime: device.uptime,
      Memory: `${device.memoryMb} MB`,
    }),
  );
  lines.push("", ...fold("User Agent", ["```", device.userAgent, "```"]));
  const urls = pictures.flatMap(({ url }) => url ?? []);
  const unsent = pictures.filter(({ url }) => !url);
  if (urls.length) lines.push("", "## Screenshots", ...urls.map((url) => `![screenshot](${url})`));
  if (unsent.length)
    lines.push(
      "",
      `## Screenshots (upload failed: ${unsent[0].error})`,
      "",
      "_Base64-encoded thumbnails below. Decode with any base64-to-image tool._",
      ...unsent.flatMap(({ content }, i) => ["", ...fold(`Screenshot ${i + 1}`, ["```", content, "```"])]),
    );
  if (calls) lines.push("", "## Call diagnostics", ...describeCalls(calls));
  return lines.join("\n");
}

const fold = (summary: string, lines: string[]) => [
  `<details><summary>${summary}</summary>`,
  "",
  ...lines,
  "</details>",
];

function describeCalls({ audioMode, isSpeakerOn, isBtScoOn, inviteHistory, expiredInviteCount }: CallDiagnostics) {
  const lines = table({
    "Audio mode": audioMode,
    "Speaker on": yesNo(isSpeakerOn),
    "BT SCO on": yesNo(isBtScoOn),
    "Recent invites": inviteHistory.length,
    "Expired invites": expiredInviteCount,
  });
  if (!inviteHistory.length) return lines;
  const rows = inviteHistory.map(
    ({ callId, deliveryLatencyMs, expired }, i) =>
      `| ${i + 1} | \`${callId.slice(0, 12) || "(none)"}\` | ${deliveryLatencyMs} | ${yesNo(expired)} |`,
  );
  const head = ["| # | callId | latency (ms) | expired |", "|---|--------|--------------|---------|"];
  return [...lines, "", ...fold("FCM invite history", [...head, ...rows])];
}
