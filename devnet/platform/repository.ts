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
  // without the name of the repository: "POST repos/issues"
  const call = `${method} ${path.replace(`${REPORTS}/`, "")}`;
  const issue = state.issues.find(({ number }) => number === Number(/issues\/(\d+)/.exec(path)?.[1]));
  const withUrl = (one: Issue) => ({ ...one, html_url: `${address}/${REPORTS}/issues/${one.number}` });
  if (method === "GET" && state.files[path]) return Buffer.from(state.files[path], "base64");
  if (call.startsWith("GET issues") && issue) return withUrl(issue);

  if (headers.authorization !== `Bearer ${REPORTS_TOKEN}`) throw new Refusal(401, "Bad credentials");
  if (headers["x-github-api-version"] !== "2022-11-28") throw new Refusal(400, "Unsupported API version");
  const fields = JSON.parse(body || "{}") as Record<string, any>; // each call checks the fields that it reads
  const requireValid = (isValid: unknown) => {
    if (!isValid) throw new Refusal(422, "Validation Failed");
  };
  if (call === "POST repos/issues") {
    requireValid(typeof fields.title === "string" && fields.title && !(fields.body?.length > MAX_TEXT_LENGTH));
    const { title, body: text = "", labels = [] } = fields;
    const created: Issue = { number: state.issues.length + 1, title, body: text, labels, state: "open", comments: [] };
    state.issues.push(created);
    return withUrl(created);
  }
  if (/^PUT repos\/contents\/./.test(call)) {
    const file = call.replace("PUT repos/contents/", "");
    requireValid(fields.message && /^[\w+/]+={0,2}$/.test(fields.content) && !state.files[file]);
    state.files[file] = fields.content;
    return { content: { path: file, download_url: `${address}/${file}` } };
  }
  if (/^PATCH repos\/issues\/\d+$/.test(call) && issue) {
    requireValid(["open", "closed"].includes(fields.state));
    issue.state = fields.state;
    return withUrl(issue);
  }
  if (/^POST repos\/issues\/\d+\/comments$/.test(call) && issue) {
    requireValid(typeof fields.body === "string" && fields.body && fields.body.length <= MAX_TEXT_LENGTH);
    issue.comments.push(fields.body);
    return { id: issue.comments.length, body: fields.body };
  }
  throw new Refusal(404, "Not Found");
}

function release(address: string) {
  const asset = (name: string) => ({ name, browser_download_url: `${address}/downloads/${name}` });
  return { tag_name: "v1.0.0", assets: [asset("changes.txt"), asset("kavro-chat.apk")] };
}
