/** Data from external pages and services, which can't be trusted. */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { settings } from "#shared/config/settings";
import { alice, answerOf, boris, openHost } from "../../testHost";

let host: Awaited<ReturnType<typeof openHost>>;
let server: Server;
let site: string;
/** The status and text of the response for each path. */
let answers: Record<string, [status: number, text: string]>;
const asked: string[] = [];

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  asked.length = 0;
  answers = {};
  server = createServer(({ url = "" }, response) => {
    asked.push(url);
    const [status, text] = answers[url.split("?")[0]] ?? [404, "<h1>Not found</h1>"];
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

test("the preview of a hostile page has no markup and only web links, and is requested once", async () => {
  const tags = [
    ["og:title", "&lt;img src=x onerror=alert(1)&gt;Birds"],
    ["og:description", "&lt;a href=https://evil.example&gt;you&lt;/a&gt;"],
    ["og:site_name", "&lt;b&gt;Site&lt;/b&gt;"],
  ];
  answers["/page"] = [200, tags.map(([name, text]) => `<meta property="${name}" content="${text}">`).join("")];
  const { remote } = host.app.platform.sdk;
  const link = `${site}/page`;
  const [preview, again, [old]] = await Promise.all([
    remote.getnew(link),
    remote.getnew(link),
    answerOf((done) => remote.get(link, done)),
  ]);
  expect([again, old]).toEqual([preview, preview]);
  expect(Object.values(preview!).join()).not.toContain("<");
  expect(preview!.title).toContain("Birds");
  expect(host.controls.calls.filter(({ call }) => call === "urlPreview")).toHaveLength(1);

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

const BITCOIN = "bc1qar0srrr7xfkvy5l643lydnw9re59gtzzwf5mdq";

test("only a valid address is returned for a payment to the exchange", async () => {
  const { exchanges } = host.app.platform.sdk;
  const path = (currency: string) => `/Shifter/NuvShifter/donations/${currency}/${alice.address}`;
  Object.assign(answers, {
    [path("btc")]: [200, `${BITCOIN}\n`],
    [path("ltc")]: [200, "<html>Too many requests</html>"],
    [path("eth")]: [200, "null"],
    [path("xrp")]: [200, "internal_server_error"],
    [path("xmr")]: [200, "xmr is not available at the moment"],
  });
  const addressFor = (currency: string) => answerOf((done) => exchanges.address(currency, done));
  expect(await addressFor("btc")).toEqual([BITCOIN]);
  for (const honest of [
    "exchange",
    "coinsrequest",
    "eosaccount12?memo=77+1~a",
    "0.0.48213",
    "NHvFgSjQxWbKcRtYpLmZaDeUiPqVnXoBsT",
  ]) {
    answers[path("eos")] = [200, honest];
    expect(await addressFor("eos")).toEqual([honest]);
  }
  for (const currency of ["ltc", "eth", "xrp"]) expect(await addressFor(currency)).toEqual([null, "e13094"]);
  expect(await addressFor("xmr")).toEqual([null, "addrNotAvailable"]);
  expect((await addressFor("../../steal"))[0]).toBeNull();
  expect(asked.at(-1)).toContain("..%2F..%2Fsteal");
});

test("a new deal is added to the stored ones, which are separate for each account", async () => {
  const { exchanges } = host.app.platform.sdk;
  const deal = (currency: string, address: string, time: number) => {
    (exchanges.storage[currency] ??= {})[alice.address] = { [address]: { address, time } };
    exchanges.save();
  };
  deal("btc", "first", 5);
  exchanges.forget(); // simulates a page that has loaded nothing
  deal("ltc", "second", 3);
  expect(exchanges.get().map(({ info }) => info.address)).toEqual(["second", "first"]);
  exchanges.forget();
  exchanges.remove("btc", "first");
  exchanges.load();
  expect(exchanges.get().map(({ currency }) => currency)).toEqual(["ltc"]);
  host.signIn(boris);
  exchanges.load();
  expect(exchanges.get()).toEqual([]);
});
