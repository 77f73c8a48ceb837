import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { hexEncode } from "../../../../lib/index";
import { alice, boris, openHost } from "../../../testHost";

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  host = await openHost();
  host.signIn(alice);
});
afterEach(() => host.end());

const ad = boris.address;
const read = (link: object) => host.app.platform.sdk.external.getFromHash(encodeURI(JSON.stringify(link)));

test("the three formats of a link give the same result, also with a percent sign", () => {
  const link = JSON.stringify({ a: "p", ad, v: "1.5", de: "10% off", pl: "a/b" });
  for (const text of [`_${hexEncode(link)}`, link, encodeURIComponent(link)])
    expect(host.app.platform.sdk.external.getFromHash(text)).toEqual({
      action: "pay",
      address: ad,
      value: 1.5,
      description: "10% off",
      payload: "a/b",
      c_url_type: "fetch",
      hash: text,
    });
});

test("amounts are added exactly, whatever their format", () => {
  const i = [
    { n: "Tea", v: "2", c: 3 },
    { n: "Jam", v: 1.5 },
  ];
  expect(read({ ad, i, di: 1 }).value).toBe(6.5);
  expect(read({ ad, v: "10", sav: 0.12345678 }).value).toBe(10.12345678);
  expect(read({ ad, v: 0.1, ta: 0.2 }).value).toBe(0.3);
});

test.each([
  ["missing:address", {}],
  ["wrong:address:notvalid", { ad: "Pwrong" }],
  ["missing:valueOritems", { ad }],
  ["missing:value", { ad, i: [], v: 1 }],
  [
    "wrong:items:1:value:nan",
    {
      ad,
      i: [
        { n: "a", v: 1 },
        { n: "b", v: "x" },
      ],
    },
  ],
  ["wrong:value:nan", { ad, v: "1e999" }],
  ["wrong:saltValue:8digitsRule", { ad, v: 1, sav: 0.5 }],
  ["wrong:saltValue:morethan:1", { ad, v: 1, sav: 1 }],
  ["missing:value", { ad, v: 1, di: 2 }],
  ["wrong:c_url:notvalid", { ad, v: 1, c: "javascript://shop.example/%0aalert(1)" }],
  ["wrong:s_url:notvalid", { ad, v: 1, s: "data:text/html,x" }],
  ["missing:c_url", { a: "a" }],
  ["wrong:c_url:notvalid", { a: "a", c: "javascript://shop.example/x" }],
  ["wrong:c_url:notvalid", { a: "a", c: "shop.example/x" }],
  ["tags:array", { a: "share", tg: "x" }],
])("the error %s is thrown for %o", (code, link) => {
  let thrown: unknown;
  try {
    read(link);
  } catch (error) {
    thrown = error;
  }
  expect(thrown).toBe(code);
});

test("a sign-in link may use an application's own scheme, and an unused invalid URL doesn't stop a payment", () => {
  expect(read({ a: "a", c: "myshop://login" })).toMatchObject({ c_url: "myshop://login", host: "login" });
  const link = read({ ad, v: 1, c: "shop.example/paid", s: "myshop:done" });
  expect([link.c_url, link.s_url]).toEqual(["shop.example/paid", "myshop:done"]);
});

test("scripts are removed from links, and harmless characters are kept", () => {
  const text =
    '{"a":"share","de":"\\u003cimg src=x onerror=alert(1)\\u003eSize < 10","tg":["a > b"],"u":" java\\tscript:alert(1)"}';
  const link = host.app.platform.sdk.external.getFromHash(text);
  expect([link.description, link.tags, link.url]).toEqual(["Size < 10", ["a > b"], undefined]);
});

test("a payment that a guest has started belongs to the first account that opens it", () => {
  const { payments } = host.app.platform.sdk;
  host.signIn(null);
  payments.save({ shipment: "home" }, "begun");
  host.signIn(alice);
  expect(payments.load("begun").shipment).toBe("home");
  host.signIn(boris);
  expect([payments.load("begun"), payments.getLastShipment()]).toEqual([{}, undefined]);
  host.signIn(alice);
  expect(payments.load("begun").shipment).toBe("home");
});

test("payments by the same link are separate for each account", () => {
  const { payments } = host.app.platform.sdk;
  const link = JSON.stringify({ ad, v: 1 });
  host.stored.set(`pays_${link}`, JSON.stringify({ txid: "old", account: alice.address, shipment: "home" }));
  expect(payments.load(link).txid).toBe("old");
  host.signIn(boris);
  expect(payments.load(link)).toEqual({});
  payments.save({ txid: "B" }, link);
  host.signIn(alice);
  expect([payments.load(link).txid, payments.get().map(({ hash }) => hash)]).toEqual(["old", [link]]);
  payments.save({ txid: "A", account: alice.address }, link);
  expect(payments.get()).toMatchObject([{ txid: "A", hash: link }]);
  payments.remove(link);
  expect(payments.load(link)).toEqual({});
  host.signIn(boris);
  expect(payments.get()).toMatchObject([{ txid: "B", hash: link }]);
});

test("receipts are listed by account, damaged ones are skipped, and unpaid ones expire after days", () => {
  const { payments } = host.app.platform.sdk;
  const link = JSON.stringify({ ad, v: 1 });
  payments.save({ txid: "T", account: alice.address, shipment: "home" }, link);
  payments.save({ txid: "T", account: boris.address }, `${link} `);
  payments.save({ account: alice.address }, "begun");
  host.stored.set("pays_broken", "{");
  host.stored.set("pays_old", JSON.stringify({ date: Date.now() - 4 * 24 * 3_600_000 }));
  expect(payments.get()).toMatchObject([{ txid: "T", hash: link, info: { value: 1 } }]);
  expect(payments.getLastShipment()).toBe("home");
  payments.prepare();
  expect([host.stored.has("pays_old"), Boolean(payments.load("begun").updated)]).toEqual([false, true]);
});
