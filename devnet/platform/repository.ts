/** The API of a code hosting service with two repositories: one for bug reports, one with the latest release. */
import type { IncomingHttpHeaders } from "node:http";

export const REPORTS = "kavro/reports";
export const RELEASES = "kavro/chat";
export const REPORTS_TOKEN = "local-token";
const MAX_TEXT_LENGTH = 65_536;

interface Issue {
  number: number;
  title: string;
  body: string;
  labels: string[];
  state: "open" | "closed";
  comments: string[];
}

export interface RepositoryState {
  issues: Issue[];
  /** Uploaded files in Base64, by path. */
  files: Record<string, string>;
}

export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

interface ServiceRequest {
  method: string;
  /** Without the first slash. */
  path: string;
  headers: IncomingHttpHeaders;
  body: string;
  /** The address of this service. */
  address: string;
}

export function answerRepository(state: RepositoryState, request: ServiceRequest): Buffer | object {
  const { method, path, headers, body, address } = request;
  if (method === "GET" && path === `repos/${RELEASES}/releases/latest`) return release(address);
  const call = `${method} ${path.replace(`${REPORTS}/`, "")}`;
  const issue = state.issues.find(({ number }) => number === Number(/issues\/(\d+)/.exec(path)?.[1]));
  const show = (one: Issue) => ({ ...one, html_url: `${address}/${REPORTS}/issues/${one.number}` });
  if (method === "GET" && state.files[path]) return Buffer.from(state.files[path], "base64");
  if (call.startsWith("GET issues") && issue) return show(issue);

  if (headers.authorization !== `Bearer ${REPORTS_TOKEN}`) throw new Refusal(401, "Bad credentials");
  if (headers["x-github-api-version"] !== "2022-11-28") throw new Refusal(400, "Unsupported API version");
  const given = JSON.parse(body || "{}") as Record<string, any>; // each call checks the fields that it reads
  const need = (valid: unknown) => {
    if (!valid) throw new Refusal(422, "Validation Failed");
  };
  if (call === "POST repos/issues") {
    need(typeof given.title === "string" && given.title && !(given.body?.length > MAX_TEXT_LENGTH));
    const { title, body: text = "", labels = [] } = given;
    const created: Issue = { number: state.issues.length + 1, title, body: text, labels, state: "open", comments: [] };
    state.issues.push(created);
    return show(created);
  }
  if (/^PUT repos\/contents\/./.test(call)) {
    const file = call.replace("PUT repos/contents/", "");
    need(given.message && /^[\w+/]+={0,2}$/.test(given.content) && !state.files[file]);
    state.files[file] = given.content;
    return { content: { path: file, download_url: `${address}/${file}` } };
  }
  if (/^PATCH repos\/issues\/\d+$/.test(call) && issue) {
    need(["open", "closed"].includes(given.state));
    issue.state = given.state;
    return show(issue);
  }
  if (/^POST repos\/issues\/\d+\/comments$/.test(call) && issue) {
    need(typeof given.body === "string" && given.body && given.body.length <= MAX_TEXT_LENGTH);
    issue.comments.push(given.body);
    return { id: issue.comments.length, body: given.body };
  }
  throw new Refusal(404, "Not Found");
}

function release(address: string) {
  const asset = (name: string) => ({ name, browser_download_url: `${address}/downloads/${name}` });
  return { tag_name: "v1.0.0", assets: [asset("changes.txt"), asset("kavro-chat.apk")] };
}
