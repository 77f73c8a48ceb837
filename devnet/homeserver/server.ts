import type { IncomingMessage, ServerResponse } from "node:http";
import { accountRoutes, sessionOf } from "./accounts.ts";
import type { Disturbances } from "./disturbances.ts";
import { badRequest, MatrixError } from "./errors.ts";
import { historyRoutes } from "./history.ts";
import { pass, type Line } from "./line.ts";
import { mediaRoutes } from "./media.ts";
import type { Content } from "./room.ts";
import { pushRoutes } from "./pushers.ts";
import { roomRoutes } from "./rooms.ts";
import { FileAnswer, findRoute } from "./routing.ts";
import { syncRoutes } from "./sync.ts";
import type { Session, World } from "./world.ts";

const routes = [...accountRoutes, ...roomRoutes, ...historyRoutes, ...syncRoutes, ...mediaRoutes, ...pushRoutes];

/** Answers the requests of all ports. */
export class Responder {
  private readonly world: World;
  private readonly disturbances: Disturbances;
  private readonly unknownRequests: string[];

  constructor(world: World, disturbances: Disturbances, unknownRequests: string[]) {
    this.world = world;
    this.disturbances = disturbances;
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
      if (request.destroyed && !request.complete) return; // the client went away in the middle
      console.error("[homeserver]", request.method, request.url, error);
      sendJson(response, 500, { errcode: "M_UNKNOWN", error: "Internal server error" });
    }
  }

  /** The answer, or none when the request shall get none. */
  private async handle(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const { pathname, searchParams: query } = new URL(request.url!, "http://localhost");
    const method = request.method!;
    const name = `${method} ${pathname}`;
    const planned = this.disturbances.take(name);
    const line = planned.find((one) => one.kind === "line");
    const { socket } = request; // a request that is not read to its end forgets it
    const bytes = await readBytes(line ? pass(request, line) : request, this.world.settings.maxUploadSize);
    if (!request.complete) return void socket.destroy();
    for (const one of planned) {
      if (one.kind === "hang") return undefined;
      if (one.kind === "fail") throw new MatrixError(one.status, one.errcode, "Planned failure");
      if (one.kind === "delay") await new Promise((resolve) => setTimeout(resolve, one.milliseconds).unref());
    }

    const answer = await this.answer(method, pathname, query, bytes, request, response);
    if (line && answer instanceof FileAnswer) return sendOver(line, answer, response);
    if (!planned.some(({ kind }) => kind === "dropAnswer")) return answer;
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
    const { world } = this;
    const { route, params } = this.find(method, path);
    const token =
      /^Bearer (.+)$/.exec(request.headers.authorization ?? "")?.[1] ?? query.get("access_token") ?? undefined;
    const checkSession = () => void sessionOf(world, token);
    const session = route.open ? (undefined as unknown as Session) : sessionOf(world, token);
    const connection = new AbortController();
    response.once("close", () => connection.abort());
    const contentType = request.headers["content-type"] ?? "";
    const body = path.startsWith("/_matrix/media") ? {} : parseBody(bytes);
    const gone = connection.signal;
    return route.answer({ world, params, query, body, bytes, contentType, session, checkSession, gone });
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

async function sendOver(line: Line, { headers, bytes }: FileAnswer, response: ServerResponse): Promise<void> {
  response.writeHead(200, headers);
  for await (const piece of pass([bytes], line)) response.write(piece);
  if (line.cutAfter! < bytes.length) response.destroy();
  else response.end();
}

async function readBytes(request: AsyncIterable<Buffer>, limit: number) {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    if (size <= limit) chunks.push(chunk); // what is too much is read and dropped, or the client would miss the answer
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
