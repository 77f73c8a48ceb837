/** Data from external pages and services, which can't be trusted. */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { settings } from "#shared/config/settings";
import { alice, answerOf, boris, openHost } from "../../testHost";

let host: Awaited<ReturnType<typeof openHost>>;
let server: Server;
let site: string;
/** The status and text of the response for each path. */
let responses: Record<string, [status: number, text: string]>;
const requestedPaths: string[] = [];

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  requestedPaths.length = 0;
  responses = {};
  server = createServer(({ url = "" }, response) => {
    requestedPaths.push(url);
    const [status, text] = responses[url.split("?")[0]] ?? [404, "<h1>Not found</h1>"];
    response.writeHead(status, { "content-type": "text/html" }).end(text);
  });
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  settings.exchangeService = site;
  host = await openHost();
  host.signIn(alice);
});
afterEach(async () => {
  await host.end();
  server.close();
});

test("the preview of a hostile page has no markup, and is requested once", async () => {
  const tags = [
    ["og:title", "&lt;img src=x onerror=alert(1)&gt;Birds"],
    ["og:description", "&lt;a href=https://evil.example&gt;you&lt;/a&gt;"],
    ["og:site_name", "&lt;b&gt;Site&lt;/b&gt;"],
  ];
  responses["/page"] = [200, tags.map(([name, text]) => `<meta property="${name}" content="${text}">`).join("")];
  const { remote } = host.app.platform.sdk;
  const link = `${site}/page`;
  const [preview, samePreview, [calledBack]] = await Promise.all([
    remote.getnew(link),
    remote.getnew(link),
    answerOf((done) => remote.get(link, done)),
  ]);
  expect([samePreview, calledBack]).toEqual([preview, preview]);
  expect(Object.values(preview!).join()).not.toContain("<");
  expect(preview!.title).toContain("Birds");
  expect(host.controls.calls.filter(({ call }) => call === "urlPreview")).toHaveLength(1);
});

test("a preview has only web links and known fields, and a missing page has no preview", async () => {
  const { remote } = host.app.platform.sdk;
  const og = {
    title: "A",
    application: { id: "x" },
    image: "javascript:alert(1)",
    url: "https://a.example",
    audio: "",
  };
  host.controls.answer("urlPreview", { og, video: { url: "//b.example/1", image: ["/2.png", "/3.png"] } });
  const video = { url: "https://b.example/1", image: "https://a.example/2.png" };
  expect(await remote.getnew("https://a.example/")).toEqual({ title: "A", url: "https://a.example", video });
  expect(await remote.getnew(`${site}/missing`)).toBeUndefined();
  expect(await answerOf((done) => remote.get(`${site}/missing`, done))).toEqual([null]);
});

describe("the address for a payment to the exchange", () => {
  const requestAddress = (currency: string) =>
    answerOf((done) => host.app.platform.sdk.exchanges.address(currency, done));
  function respondWith(text: string): void {
    responses[`/Shifter/NuvShifter/donations/eos/${alice.address}`] = [200, text];
  }

  test.each([
    "bc1qar0srrr7xfkvy5l643lydnw9re59gtzzwf5mdq",
    "NHvFgSjQxWbKcRtYpLmZaDeUiPqVnXoBsT",
    "0.0.48213",
    "eosaccount12?memo=77+1~a",
    // on some chains, an address is a name that the owner has chosen, even one with a word of an error message
    "exchange",
    "coinsrequest",
  ])("may be %s", async (address) => {
    respondWith(`${address}\n`);
    expect(await requestAddress("eos")).toEqual([address]);
  });

  test.each([
    ["<html>Too many requests</html>", "e13094"],
    ["null", "e13094"],
    ["internal_server_error", "e13094"],
    ["eos is not available at the moment", "addrNotAvailable"],
  ])("is never the error message %s", async (message, error) => {
    respondWith(message);
    expect(await requestAddress("eos")).toEqual([null, error]);
  });

  test("is requested from the exchange's own path, whatever the currency is called", async () => {
    expect((await requestAddress("../../steal"))[0]).toBeNull();
    expect(requestedPaths.at(-1)).toContain("..%2F..%2Fsteal");
  });
});

test("deals are added to the stored ones or removed from them, and separate for each account", async () => {
  const { exchanges } = host.app.platform.sdk;
  const deal = (currency: string, address: string, time: number) => {
    (exchanges.storage[currency] ??= {})[alice.address] = { [address]: { address, time } };
    exchanges.save();
  };
  deal("btc", "first", 5);
  exchanges.forget(); // simulates a page that has loaded nothing
  deal("ltc", "second", 3);
  expect(exchanges.get().map(({ info }) => info.address)).toEqual(["second", "first"]);
  exchanges.forget(); // deals can be removed before they were loaded, too
  exchanges.remove("btc", "first");
  exchanges.load();
  expect(exchanges.get().map(({ currency }) => currency)).toEqual(["ltc"]);
  host.signIn(boris);
  exchanges.load();
  expect(exchanges.get()).toEqual([]);
});
