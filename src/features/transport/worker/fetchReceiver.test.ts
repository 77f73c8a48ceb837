import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { FetchReceiver } from "./fetchReceiver";

type Message = { name: string; id: string; data?: Record<string, unknown> };

/** The page's end of the channel. */
let page: BroadcastChannel;
let received: Message[];
let relay: ReturnType<typeof FetchReceiver.init>;

beforeEach(() => {
  received = [];
  page = new BroadcastChannel("test-fetch");
  page.onmessage = ({ data }) => received.push(data);
  relay = FetchReceiver.init("test-fetch");
});
afterEach(() => page.close());

const bytes = (text: string) => new TextEncoder().encode(text).buffer;

/** Fetches, and sends the given responses when the request has arrived. */
async function fetchWith(answers: Omit<Message, "id">[], request = new Request("https://a.example/film")) {
  const response = relay(request);
  response.catch(() => {});
  await expect.poll(() => received.length).toBe(1);
  for (const answer of answers) page.postMessage({ id: received[0].id, ...answer });
  return response;
}

test("the response resolves with its headers, and the body follows in order", async () => {
  const request = new Request("https://a.example/", { method: "POST", body: "question", headers: { "x-a": "b" } });
  const head = { name: "InitialData", data: { status: 201, headers: { "content-type": "text/plain" } } };
  const response = await fetchWith([head], request);
  expect([response.status, response.url, response.headers.get("content-type")]).toEqual([
    201,
    "https://a.example/",
    "text/plain",
  ]);
  expect(received[0]).toMatchObject({ name: "Request", data: { method: "POST", headers: { "x-a": "b" } } });
  expect(new TextDecoder().decode(received[0].data!.body as ArrayBuffer)).toBe("question");
  expect(received[0].data).not.toHaveProperty("signal");
  const { id } = received[0];
  for (const text of ["one ", "two ", "three"]) page.postMessage({ name: "Data", id, data: bytes(text) });
  page.postMessage({ name: "End", id });
  expect(await response.text()).toBe("one two three");
});

test("a response without a body is complete with its headers", async () => {
  const response = await fetchWith([{ name: "InitialData", data: { status: 204 } }]);
  expect(response.body).toBeNull();
  expect(received[0].data).not.toHaveProperty("body");
});

const head = { name: "InitialData", data: { status: 200 } };
const error = { name: "Error", data: { message: "cut" } };

test("an error before the headers rejects, and a later one aborts the body", async () => {
  await expect(fetchWith([error])).rejects.toEqual({ message: "cut" });
  received = [];
  const response = await fetchWith([head, { name: "Data", data: bytes("beginning") as never }, error]);
  await expect(response.text()).rejects.toEqual({ message: "cut" });
});

test("an invalid status, a timeout and cancelled reading end the request", async () => {
  await expect(fetchWith([{ name: "InitialData", data: { status: 700 } }])).rejects.toThrow(RangeError);
  await expect.poll(() => received.map(({ name }) => name)).toEqual(["Request", "Abort"]);

  received = [];
  await (await fetchWith([head])).body!.cancel();
  await expect.poll(() => received.map(({ name }) => name)).toEqual(["Request", "Abort"]);

  received = [];
  const stop = new AbortController();
  const stopped = fetchWith([], new Request("https://a.example/", { signal: stop.signal }));
  await expect.poll(() => received.length).toBe(1);
  stop.abort();
  await expect(stopped).rejects.toThrow("aborted");
  await expect.poll(() => received.map(({ name }) => name)).toEqual(["Request", "Abort"]);

  received = [];
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const silent = relay("https://a.example/");
  vi.advanceTimersByTime(300_000);
  vi.useRealTimers();
  await expect(silent).rejects.toThrow("No answer from the shell");
});

test("a request that is aborted before its body is read is not sent", async () => {
  const stop = new AbortController();
  const request = () => new Request("https://a.example/", { method: "POST", body: "question", signal: stop.signal });
  const stopped = relay(request());
  stop.abort();
  await expect(stopped).rejects.toThrow("aborted");
  await expect(relay(request())).rejects.toThrow("aborted");
  relay("https://a.example/next").catch(() => {});
  const requested = () => received.filter(({ name }) => name === "Request").map(({ data }) => data!.url);
  await expect.poll(requested).toContain("https://a.example/next");
  expect(requested()).toHaveLength(1);
});
