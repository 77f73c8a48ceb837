/**
 * The controls of the local network over plain HTTP, for tests in another process and for a person at the keyboard:
 * `curl ADDRESS/platform/mine -d '[3]'` calls `controls.platform.mine(3)`. Without a body, a value is shown.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { openServer } from "./localServer.ts";
import { readText, sendJson } from "./platform/http.ts";

type Controls = Record<string, object>;

export const openControlServer = (controls: Controls, port?: number) =>
  openServer(port, (request, response) => void answer(controls, request, response));

async function answer(controls: Controls, request: IncomingMessage, response: ServerResponse): Promise<void> {
  // a browser names the page that calls; no page may steer the network
  if (request.headers.origin) return sendJson(response, 403, { error: "not for pages" });
  const path = request.url!.split("/").filter(Boolean);
  const owner = path.slice(0, -1).reduce(member, controls) as Record<string, unknown> | undefined;
  const value = path.length ? member(owner, path.at(-1)!) : controls;
  try {
    if (value === undefined) return sendJson(response, 404, { error: `no ${request.url}` });
    if (typeof value !== "function") return sendJson(response, 200, describe(value));
    const text = await readText(request);
    sendJson(response, 200, (await value.apply(owner, text ? JSON.parse(text) : [])) ?? null);
  } catch (error) {
    sendJson(response, 500, { error: (error as Error).message });
  }
}

const member = (owner: unknown, name: string): unknown =>
  typeof owner === "object" && owner !== null && Object.hasOwn(owner, name) ? (owner as any)[name] : undefined;

/** A value as it is, functions by name. */
const describe = (value: unknown): unknown =>
  JSON.parse(JSON.stringify(value, (_key, part) => (typeof part === "function" ? "(call with a list)" : part)));
