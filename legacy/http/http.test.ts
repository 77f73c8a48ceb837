import { createServer, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AjaxPlatform, AjaxRequest, AjaxSettings } from "./types";
import { AJAX } from "./index";

const sleep = vi.hoisted(() => vi.fn(async (_ms: number) => {}));
vi.mock("#shared/lib/async/timeout", () => ({ sleep }));

let server: Server;
let base: string;
let answers: unknown[];
let received: { path?: string; body: string; headers: IncomingMessage["headers"] }[];

beforeEach(async () => {
  [answers, received] = [[], []];
  server = createServer(async (request, response) => {
    received.push({ path: request.url, body: await text(request), headers: request.headers });
    const answer = answers.length > 1 ? answers.shift() : answers[0];
    response.statusCode = (answer as { statusCode?: number })?.statusCode ?? 200;
    response.end(typeof answer === "string" ? answer : JSON.stringify(answer));
  });
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterEach(() => {
  vi.clearAllMocks();
  server.closeAllConnections();
  server.close();
});

type Call = (client: AJAX, request: AjaxRequest) => Promise<void>;

/** The arguments of the callbacks. */
async function outcome(request: AjaxRequest, settings: AjaxSettings = {}, call: Call = (client, it) => client.run(it)) {
  const [success, fail] = [vi.fn(), vi.fn()];
  await call(new AJAX({ server: base, ...settings }), { ...request, success, fail });
  return success.mock.calls.length ? { success: success.mock.calls[0][0] } : { fail: fail.mock.calls[0] };
}

test.each<[unknown, object]>([
  [{ status: "OK" }, { success: { status: "OK" } }],
  [{ root: { status: "success", n: 1 } }, { success: { status: "success", n: 1 } }],
  [{ result: 5 }, { success: { result: 5 } }],
  [{ result: 5, error: "x" }, { fail: [null, "noresult"] }],
  [{ Result: "fail" }, { fail: [{ Result: "fail" }, "fail"] }],
  [{ statusCode: 400, status: "bad", data: { code: 7 } }, { fail: [expect.objectContaining({ status: "bad" }), 7] }],
  ["<html>", { fail: [null, "network"] }],
])("the response %j calls %o", async (answer, expected) => {
  answers = [answer];
  expect(await outcome({ data: { a: 1 } })).toEqual(expected);
});

test("a form contains nested fields, the user's data and escaped characters", async () => {
  answers = [{ status: "ok" }];
  const user = { extendAjaxData: (data: any) => void (data.token = "t") };
  await outcome({ data: { text: "a&b=ü", list: [1, { x: 2 }] } }, { user });
  expect([...new URLSearchParams(received[0].body)]).toEqual([
    ["text", "a&b=ü"],
    ["list[0]", "1"],
    ["list[1][x]", "2"],
    ["token", "t"],
  ]);
});

test("an answer is cached until the user changes", async () => {
  answers = [
    { status: "ok", n: 1 },
    { status: "ok", n: 2 },
  ];
  const client = new AJAX({ server: base });
  const success = vi.fn();
  const ask = () => client.run({ action: "profile", data: {}, dataCashe: true, success });
  await ask();
  await ask();
  client.set.user({});
  await ask();
  expect(success.mock.calls.map(([answer]) => answer.n)).toEqual([1, 1, 2]);
});

function viaProxy(platform: AjaxPlatform = {}): AjaxSettings {
  const { hostname: host, port } = new URL(base);
  platform.apiproxy = { host, port, secure: false };
  return { platform };
}
const rpc: Call = (client, request) => client.rpc(request);

test("a node request is sent to the proxy, and only its result is returned", async () => {
  answers = [{ status: "success", data: { result: { height: 9 } } }];
  expect(await outcome({ method: "getnodeinfo" }, viaProxy(), rpc)).toEqual({ success: { height: 9 } });
  expect(received[0]).toMatchObject({ path: "/rpc-getnodeinfo", body: "method=getnodeinfo&parameters=2222" });
  expect(await outcome({ method: "getnodeinfo" }, {}, rpc)).toEqual({ fail: [null, "proxy"] });
});

test("after a node error, a limited number of other nodes is tried", async () => {
  answers = [{ statusCode: 521 }];
  const nodes = [{ key: "a" }, { key: "b" }];
  const platform = {
    nodeid: nodes[0],
    autochange: () => void (platform.nodeid = nodes[1 - nodes.indexOf(platform.nodeid)]),
  };
  expect(await outcome({ method: "getnodeinfo" }, viaProxy(platform), rpc)).toMatchObject({
    fail: [{ statusCode: 521 }, "network"],
  });
  expect(received).toHaveLength(5);
  expect(sleep.mock.calls).toEqual(Array(4).fill([1000]));
});

test("a picture is uploaded to a video server with its access token", async () => {
  answers = [{ access_token: "t" }, { status: "ok" }];
  const picture = { base64: "data:image/png;base64,iVBO", Action: "upload", type: "avatar" };
  const request = { peertubeImage: true, url: `${base}/`, data: picture };
  expect(await outcome(request, { peertubeCreds: { client_id: "c&d" } })).toHaveProperty("success");
  expect(received[0]).toMatchObject({ path: "/users/token", body: "grant_type=password&client_id=c%26d" });
  expect(received[1]).toMatchObject({ path: "/images/upload?type=avatar", headers: { authorization: "Bearer t" } });
  expect(received[1].body).toMatch(/name="imagefile".*image\/png/s);
  answers = [{}];
  expect(await outcome(request)).toEqual({ fail: [{}, "network"] });
});
