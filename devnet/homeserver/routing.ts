import { badRequest, forbidden, MatrixError } from "./errors.ts";
import type { Content } from "./room.ts";
import type { Session, Store } from "./store.ts";

export interface Call {
  store: Store;
  /** The decoded parts of the path for which the route has a `*`. */
  params: string[];
  query: URLSearchParams;
  body: Content;
  bytes: Buffer;
  contentType: string;
  /** The user's session. Undefined only for open routes. */
  session: Session;
  /** Throws if the session has ended meanwhile. */
  checkSession: () => void;
  /** Aborts when the connection is closed. */
  closed: AbortSignal;
}

export interface Route {
  method: string;
  path: RegExp;
  /** Whether the route needs no access token. */
  open: boolean;
  answer: (call: Call) => unknown;
}

/** A response with a file in place of JSON. */
export class FileAnswer {
  readonly bytes: Buffer;
  readonly headers: Record<string, string>;

  constructor(bytes: Buffer, headers: Record<string, string>) {
    this.bytes = bytes;
    this.headers = headers;
  }
}

/** `*` matches one part of the path. Paths of the client API are given without their common prefix. */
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

/** A required string field of the request. */
export function requiredText(body: Content, name: string): string {
  const value = body[name];
  if (value === undefined) throw badRequest("M_MISSING_PARAM", `Missing params: ['${name}']`);
  if (typeof value !== "string") throw badRequest("M_BAD_JSON", `${name} must be a text`);
  return value;
}

/** A non-negative integer from the query. */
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

/** An unknown room gives the same error as one that the user has not joined. */
export function findRoom({ store, session }: Call, id: string) {
  const room = store.rooms.get(id);
  if (!room) throw forbidden(`User ${session.userId} not in room ${id}`);
  return room;
}
