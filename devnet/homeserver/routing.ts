import { badRequest, forbidden, MatrixError } from "./errors.ts";
import type { Content } from "./room.ts";
import type { Session, World } from "./world.ts";

export interface Call {
  world: World;
  /** The parts of the path that the route leaves open, decoded. */
  params: string[];
  query: URLSearchParams;
  body: Content;
  bytes: Buffer;
  contentType: string;
  /** Who asks. Only open routes are reached without one. */
  session: Session;
  /** Throws when the session has ended since. */
  checkSession: () => void;
  /** Fires when the connection is closed. */
  gone: AbortSignal;
}

export interface Route {
  method: string;
  path: RegExp;
  open: boolean;
  answer: (call: Call) => unknown;
}

/** An answer that is not JSON. */
export class FileAnswer {
  readonly bytes: Buffer;
  readonly headers: Record<string, string>;

  constructor(bytes: Buffer, headers: Record<string, string>) {
    this.bytes = bytes;
    this.headers = headers;
  }
}

/** `*` in the path stands for one part. A path of the client API is written from its version on. */
export function route(method: string, path: string, answer: Route["answer"], open = false): Route {
  const full = path.startsWith("/_matrix") ? path : `/_matrix/client/(?:r0|v3)${path}`;
  return { method, path: new RegExp(`^${full.replaceAll("*", "([^/]*)")}$`), open, answer };
}

export const openRoute = (method: string, path: string, answer: Route["answer"]) => route(method, path, answer, true);

export function findRoute(routes: Route[], method: string, path: string) {
  const matching = routes.filter((one) => one.path.test(path));
  const found = matching.find((one) => one.method === method);
  if (!found) throw new MatrixError(matching.length ? 405 : 404, "M_UNRECOGNIZED", "Unrecognized request");
  return { route: found, params: found.path.exec(path)!.slice(1).map(decodeURIComponent) };
}

/** A text that the request must have. */
export function requiredText(body: Content, name: string): string {
  const value = body[name];
  if (value === undefined) throw badRequest("M_MISSING_PARAM", `Missing params: ['${name}']`);
  if (typeof value !== "string") throw badRequest("M_BAD_JSON", `${name} must be a text`);
  return value;
}

/** A whole number from the query, at least 0. */
export function number(query: URLSearchParams, name: string, otherwise: number) {
  const value = Number(query.get(name) ?? otherwise);
  if (!Number.isInteger(value) || value < 0) throw badRequest("M_INVALID_PARAM", `Query parameter ${name} is wrong`);
  return value;
}

export const syncToken = (position: number) => `s${position}`;

export function tokenPosition(token: string) {
  if (!/^s\d+$/.test(token)) throw badRequest("M_UNKNOWN", "Invalid stream token");
  return Number(token.slice(1));
}

/** A room that the server does not know answers like one that the person is not in. */
export function findRoom({ world, session }: Call, id: string) {
  const room = world.rooms.get(id);
  if (!room) throw forbidden(`User ${session.userId} not in room ${id}`);
  return room;
}
