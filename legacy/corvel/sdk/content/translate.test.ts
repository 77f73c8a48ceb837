import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { loadScript } from "#shared/lib/loading/loadScript";
import { boris, openHost } from "../../testHost";

vi.mock("#shared/lib/loading/loadScript", () => ({ loadScript: vi.fn(async () => {}) }));

let host: Awaited<ReturnType<typeof openHost>>;
let txid: string;
beforeEach(async () => {
  host = await openHost();
  host.controls.createAccount({ secret: boris.privateKey, name: "boris" });
  txid = host.controls.publish(boris.address, "share", { c: "Vögel", t: ["x"], l: "de" });
  host.controls.mine();
  host.signIn(boris);
  await host.app.hsdk.share.load(txid);
  await host.app.hsdk.userInfo.load(boris.address);
});
afterEach(() => host.end());

test("a post is shown in the chosen language once its translation is loaded, with one request", async () => {
  const { share, comment } = host.app.platform.sdk.translate;
  expect(share.needtranslate(txid)).toEqual(["de", "en"]);
  await expect(share.request(txid, "en")).rejects.toBe("translate:ApiProxy");
  const [translateApiProxy] = host.app.options.listofproxies!;
  host.app.api.destroy();
  host.app.options.translateApiProxy = translateApiProxy;
  await host.app.api.initIf();

  share.set(txid, "en");
  host.controls.answer("translate/share", [], 1);
  await expect(share.request(txid, "en")).rejects.toBe("translate.clean");
  expect([share.lang(txid), await share.request(txid, "de")]).toEqual(["de", undefined]);
  host.controls.answer("translate/share", { txid, c: "Birds", l: "en" });
  await share.request(txid, "en");
  await share.request(txid, "en");
  expect([share.lang(txid), share.get(txid)?.caption]).toEqual(["en", "Birds"]);
  host.controls.answer("translate/comment", { id: "c", msg: '{"message":"Hi"}' });
  expect((await comment.request("c", "en")).message).toBe("Hi");
  expect(host.controls.calls.filter(({ call }) => call.startsWith("translate/"))).toHaveLength(3);
  const { translate } = host.app.platform.sdk;
  translate.forget();
  expect([share.lang(txid), translate.state.share]).toEqual(["de", { [txid]: "en" }]);
  host.signIn(null);
  expect(translate.state.share).toEqual({});
});

test("help pages get their texts, or none on errors", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const texts = () => new Promise((done) => host.app.platform.sdk.faqLangs.get(done));
  vi.mocked(loadScript).mockRejectedValueOnce(new Error("gone"));
  expect(await texts()).toEqual({});
  vi.stubGlobal("FAQLANGS", (app: unknown) => ({ en: app === host.app }));
  expect(await texts()).toEqual({ en: true });
});
