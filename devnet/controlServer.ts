/**
 * The controls of the local network over HTTP, for tests in other processes and for developers. GET returns a value, or a list
 * of all controls. POST calls a function: `curl ADDRESS/platform/mine -d '[3]'` runs `controls.platform.mine(3)`. An object
 * posted to settings changes them.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { openServer } from "./localServer.ts";
import { readText } from "./platform/http.ts";

type Controls = Record<string, unknown>;

export const openControlServer = (controls: Controls, port?: number) =>
  openServer(port, (request, response) => void answer(controls, request, response));

async function answer(controls: Controls, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const send = (status: number, value: unknown) =>
    void response
      .writeHead(status, { "content-type": "application/json" })
      .end(`${JSON.stringify(value ?? null, null, 2)}\n`);
  // browsers send this header: web pages may not control the network
  if (request.headers.origin) return send(403, { error: "not for pages" });
  const path = request.url!.split("/").filter(Boolean);
  const owner = path.slice(0, -1).reduce(member, controls);
  const value = path.length ? member(owner, path.at(-1)!) : controls;
  try {
    if (value === undefined) send(404, { error: `no ${request.url}` });
    else if (request.method === "POST") send(200, await change(owner, value, await readText(request)));
    else if (path.length) send(200, typeof value === "function" ? parameters(value) : value);
    else response.end(overview(controls, `http://${request.headers.host}`));
  } catch (error) {
    send(500, { error: (error as Error).message });
  }
}

const member = (owner: unknown, name: string): unknown =>
  typeof owner === "object" && owner !== null && Object.hasOwn(owner, name) ? (owner as Controls)[name] : undefined;

/** Calls a function with a list of arguments or a single one, or sets fields of an object. */
function change(owner: unknown, value: unknown, text: string): unknown {
  const given: unknown = text ? JSON.parse(text) : [];
  if (typeof value === "function") return value.apply(owner, Array.isArray(given) ? given : [given]);
  const unknown = Object.keys(given as object).find(
    (name) => Array.isArray(value) || !Object.hasOwn(value as object, name),
  );
  if (unknown) throw new Error(`${unknown} cannot be set`);
  return Object.assign(value as object, given);
}

const parameters = (call: unknown) => /\([^)]*\)/.exec(String(call))![0].replace(/\s+/g, " ");

function overview(controls: Controls, address: string): string {
  const lines = Object.entries(controls).flatMap(([part, members]) =>
    typeof members === "object" && !Array.isArray(members)
      ? Object.entries(members!).map(
          ([name, value]) => `  /${part}/${name}${typeof value === "function" ? ` ${parameters(value)}` : ""}`,
        )
      : `  /${part}`,
  );
  return `Controls of the local network. Explained in the controls.ts of devnet/platform and devnet/homeserver, and in devnet/torProxy.ts.

  curl ${address}/platform/warnings
  curl ${address}/platform/giveCoins -d '["Alice", 5]'
  curl ${address}/platform/createAccount -d '{"name": "Cara"}'
  curl ${address}/platform/fail -d '["txunspent", {"error": 429}, 2]'
  curl ${address}/homeserver/fill -d '["Long ago", ["Alice", "Boris"], 10000]'
  curl ${address}/homeserver/settings -d '{"turn": false}'

${lines.join("\n")}
`;
}
