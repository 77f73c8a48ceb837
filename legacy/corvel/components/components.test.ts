/*
 * Checks the openers, the escaping of foreign texts and the charts. `beforeEach` opens a new host
 * with alice signed in, and `afterEach` ends it, so nothing published in one test is expected in
 * another. The opener tests publish records, mine them, call `hapi`, and then read the requests
 * that reached the mocked `load`; no component is rendered. The link tests read `innerHTML`
 * instead, as `route` writes there directly. The chart test works without the host's data and
 * inspects the options passed to a replaced chart library.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { hexEncode } from "../../lib/index";
import { alice, boris, openHost } from "../testHost";
import { Graph } from "./chart";

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => {
  host = await openHost();
  host.signIn(alice);
});
afterEach(() => host.end());

const opened = () => vi.mocked(host.app.nav.api.load).mock.calls.map(([request]) => request as Record<string, any>);
/** Wraps an element like jQuery. */
const createContainer = () => [{ innerHTML: "" }] as unknown as HTMLElement[] & { innerHTML: string }[];
/**
 * Closes an attribute value and its tag first, so it would become an element both inside an
 * attribute and in plain text if either were left unescaped.
 */
const markup = '"><img src=x onerror=steal()>';

test("a channel is found by its address or exact name, not by a similar name", async () => {
  const { controls, app } = host;
  controls.publish(alice.address, "userInfo", { n: "annak", b: "[]" });
  controls.publish(boris.address, "userInfo", { n: "anna.k", b: "[]" });
  controls.mine();
  const { hapi } = app.platform;
  // `anna.k` and `annak` differ only by a dot, so a lookup that drops dots from names would mix
  // them up. The address followed by a dot and a space must still count as an address. For
  // `nobody` the channel opens with a null id.
  const ids = { "anna.k": boris.address, annak: alice.address, [`${boris.address}. `]: boris.address, nobody: null };
  for (const [id, address] of Object.entries(ids)) {
    const el = createContainer();
    hapi.channel(id, el);
    await vi.waitFor(() => expect(opened()).toHaveLength(1));
    expect(opened()[0], id).toMatchObject({ open: true, href: "channel", el, essenseData: { id: address } });
    // The wait above expects exactly one request, so each round has to start from an empty list.
    vi.mocked(app.nav.api.load).mockClear();
  }
});

test("a post opens with its author's profile, and also if no node knows it", async () => {
  const { app, controls } = host;
  controls.publish(boris.address, "userInfo", { n: "boris", b: "[]" });
  const txid = controls.publish(boris.address, "share", { m: "birds", l: "en", t: [], i: [], s: {} });
  controls.mine();
  app.platform.hapi.post(txid, createContainer(), null, { comments: "no", eid: "_1" });
  await vi.waitFor(() => expect(opened()).toHaveLength(1));
  expect(opened()[0]).toMatchObject({ href: "post", eid: `${txid}_1`, essenseData: { share: txid, openapi: true } });
  expect(app.hsdk.userInfo.get(boris.address)).toBeTruthy();
  // A post that can't be found must still open. The mock isn't cleared in this test, hence the
  // count of 2 below.
  controls.fail("*");
  app.platform.hapi.post("unknown");
  await vi.waitFor(() => expect(opened()).toHaveLength(2));
});

test("pages of the site and actions of external links are shown as escaped texts", () => {
  const { app } = host;
  app.options.url = "site.example";
  app.map = { index: { href: "index" } };
  const { hapi } = app.platform;
  const [page, request, damaged] = [createContainer(), createContainer(), createContainer()];
  // The capital letter is deliberate input: page names match in any case, and the link uses the
  // spelling of the map.
  hapi.channel("Index", page);
  expect(page[0].innerHTML).toContain('href="https://site.example/index"');
  hapi.route(markup, page);
  expect(page[0].innerHTML).not.toContain("<img");
  const pay = `_${hexEncode(JSON.stringify({ a: "p", ad: boris.address, v: 1 }))}`;
  hapi.route("", request, null, {}, { url: `https://site.example/?ext=${pay}` });
  // A payload that can't be read must not throw out of `route`; a general text appears instead.
  hapi.route("", damaged, null, {}, { url: "https://site.example/?ext=7B" });
  expect(request[0].innerHTML).toContain("payLink");
  expect(damaged[0].innerHTML).toContain("undefinedLink");
  // One call for each link shown: the page found through `channel`, the `markup` address and the
  // two external links.
  expect(app.nav.api.links).toHaveBeenCalledTimes(4);
});

test("the chart library gets fewer points and escaped names", () => {
  const drawn: any[] = [];
  class Chart {
    destroy = vi.fn();
    constructor(options: object) {
      drawn.push(options);
    }
  }
  // One class serves as both constructors, so the options are recorded whichever of them the graph
  // uses.
  vi.stubGlobal("Highcharts", { Chart, StockChart: Chart });
  const element = [{ querySelector: () => "chart" }] as never;
  const graph = new Graph({ el: createContainer(), unit: "dollars", shell: (_request, done) => done(element) });
  const data = Array.from({ length: 31 }, (_, x) => ({ x, y: x }));
  graph.series = [{ name: markup, data }];
  const done = vi.fn();
  graph.render({ maxPointsCount: 10 }, done);
  expect(done).toHaveBeenCalledWith(element);
  // Of 31 points each third one stays, from 0 to 30. That makes 11, so the maximum of 10 is
  // approximate.
  expect(graph.series[0].data.map(({ x }) => x)).toEqual([0, 3, 6, 9, 12, 15, 18, 21, 24, 27, 30]);
  const [{ chart, tooltip, yAxis }] = drawn;
  expect(chart).toMatchObject({ renderTo: "chart", height: 400 });
  expect(yAxis[0].labels.formatter.call({ value: 1500 })).toBe("$ 1.50K");
  const series = { name: markup, color: "red" };
  const points = [
    { series, y: 1234.5, point: {} },
    { series, y: 5, point: { __view: "percent", to_object: { Ticker: markup } } },
  ];
  // The first point takes the graph's unit and is rounded from 1234.5 to 1,235. The second has its
  // own `__view`, which replaces the unit with percent.
  const html: string = tooltip.formatter.call({ x: "May", points });
  expect(html).toContain("May - <b>Date</b>");
  expect(html).toContain("$&nbsp;1,235");
  expect(html).toContain("5.00 %");
  expect(html).not.toContain("<img");
});
