import type { IncomingMessage, ServerResponse } from "node:http";
import { accountRoutes, sessionOf } from "./accounts.ts";
import type { Faults } from "./faults.ts";
import { badRequest, MatrixError } from "./errors.ts";
import { historyRoutes } from "./history.ts";
import { throttle, type Throttling } from "./throttle.ts";
import { mediaRoutes } from "./media.ts";
import type { Content } from "./room.ts";
import { pushRoutes } from "./pushers.ts";
import { roomRoutes } from "./rooms.ts";
import { FileAnswer, findRoute } from "./routing.ts";
import { syncRoutes } from "./sync.ts";
import type { Session, Store } from "./store.ts";

const routes = [...accountRoutes, ...roomRoutes, ...historyRoutes, ...syncRoutes, ...mediaRoutes, ...pushRoutes];

/** Handles the HTTP requests of both ports. */
export class Responder {
  private readonly store: Store;
  private readonly faults: Faults;
  private readonly unknownRequests: string[];

  constructor(store: Store, faults: Faults, unknownRequests: string[]) {
    this.store = store;
    this.faults = faults;
    this.unknownRequests = unknownRequests;
  }

  async serve(request: IncomingMessage, response: ServerResponse) {
    for (const [name, value] of Object.entries(crossOrigin)) response.setHeader(name, value);
    if (request.method === "OPTIONS") return void response.writeHead(200).end();
    try {
      const answer = await this.handle(request, response);
      if (answer instanceof FileAnswer) response.writeHead(200, answer.headers).end(answer.bytes);
      else if (answer) sendJson(response, 200, answer);
    } catch (error) {
      if (error instanceof MatrixError)
        return sendJson(response, error.status, { ...error.details, errcode: error.errcode, error: error.message });
      if (request.destroyed && !request.complete) return; // the client has closed the connection before the end of its request
      console.error("[homeserver]", request.method, request.url, error);
      sendJson(response, 500, { errcode: "M_UNKNOWN", error: "Internal server error" });
    }
  }

  /** Resolves to the response, or to undefined if there is none. */
  private async handle(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const { pathname, searchParams: query } = new URL(request.url!, "http://localhost");
    const method = request.method!;
    const name = `${method} ${pathname}`;
    const faults = this.faults.take(name);
    const throttling = faults.find((fault) => fault.kind === "throttle");
    const { socket } = request; // saved, since Node.js clears the field if the request is not read completely
    const bytes = await readBytes(
      throttling ? throttle(request, throttling) : request,
      this.store.settings.maxUploadSize,
    );
    if (!request.complete) return void socket.destroy();
    for (const fault of faults) {
      if (fault.kind === "hang") return undefined;
      if (fault.kind === "fail") throw new MatrixError(fault.status, fault.errcode, "Planned failure");
      if (fault.kind === "delay") await new Promise((resolve) => setTimeout(resolve, fault.milliseconds).unref());
    }

    const answer = await this.answer(method, pathname, query, bytes, request, response);
    if (throttling && answer instanceof FileAnswer) return sendThrottled(throttling, answer, response);
    if (!faults.some(({ kind }) => kind === "dropAnswer")) return answer;
    socket.destroy();
    return undefined;
  }

  private answer(
    method: string,
    path: string,
    query: URLSearchParams,
    bytes: Buffer,
    request: IncomingMessage,
    response: ServerResponse,
  ) {
    const { store } = this;
    const { route, params } = this.find(method, path);
    const token =
      /^Bearer (.+)$/.exec(request.headers.authorization ?? "")?.[1] ?? query.get("access_token") ?? undefined;
    const checkSession = () => void sessionOf(store, token);
    const session = route.open ? (undefined as unknown as Session) : sessionOf(store, token);
    const connection = new AbortController();
    response.once("close", () => connection.abort());
    const contentType = request.headers["content-type"] ?? "";
    const body = path.startsWith("/_matrix/media") ? {} : parseBody(bytes);
    const closed = connection.signal;
    return route.answer({ store, params, query, body, bytes, contentType, session, checkSession, closed });
  }

  private find(method: string, path: string) {
    try {
      return findRoute(routes, method, path);
    } catch (error) {
      this.unknownRequests.push(`${method} ${path}`);
      throw error;
    }
  }
}

const crossOrigin = {
  "Access-Control-Allow-Origin": "*",
  "Access-Control-Allow-Methods": "GET, HEAD, POST, PUT, DELETE, OPTIONS",
  "Access-Control-Allow-Headers": "X-Requested-With, Content-Type, Authorization, Date",
  "Cross-Origin-Resource-Policy": "cross-origin",
};

function sendJson(response: ServerResponse, status: number, body: unknown) {
  if (response.destroyed) return;
  response.writeHead(status, { "Content-Type": "application/json" }).end(JSON.stringify(body));
}

async function sendThrottled(
  throttling: Throttling,
  { headers, bytes }: FileAnswer,
  response: ServerResponse,
): Promise<void> {
  response.writeHead(200, headers);
  for await (const piece of throttle([bytes], throttling)) response.write(piece);
  if (throttling.cutAfter! < bytes.length) response.destroy();
  else response.end();
}

async function readBytes(request: AsyncIterable<Buffer>, limit: number) {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    if (size <= limit) chunks.push(chunk); // the rest is read, too, since clients read the response only after sending everything
  }
  if (size > limit) throw new MatrixError(413, "M_TOO_LARGE", "Upload request body is too large");
  return Buffer.concat(chunks);
}

function parseBody(bytes: Buffer): Content {
  if (!bytes.length) return {};
  let body: unknown;
  try {
    body = JSON.parse(bytes.toString());
  } catch {
    throw badRequest("M_NOT_JSON", "Content not JSON.");
  }
  if (typeof body !== "object" || body === null || Array.isArray(body))
    throw badRequest("M_BAD_JSON", "Content must be a JSON object.");
  return body as Content;
}
