import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { bitcoin } from "#entities/platform/chain/index";
import { menuDialog } from "../../toolkit/index";
import { alice, boris, openHost } from "../testHost";

vi.mock("../../toolkit/index", async (original) => ({
  ...(await original<object>()),
  menuDialog: vi.fn(),
  sitemessage: vi.fn(),
  successCheck: vi.fn(),
}));

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  host = await openHost();
  host.signIn(alice);
});
afterEach(() => host.end());

const api = () => host.app.platform.api;

test("a key pair is read from a recovery phrase, hex digits and WIF", () => {
  const pair = bitcoin.ECPair.fromPrivateKey(Buffer.from(alice.privateKey, "hex"));
  for (const text of [alice.privateKey, pair.toWIF()]) expect(api().keypair(text)!.publicKey).toEqual(pair.publicKey);
  const phrase = "abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon abandon about";
  const seed = bitcoin.bip39.mnemonicToSeedSync(phrase);
  expect(api().keypair(phrase)!.toWIF()).toBe(bitcoin.bip32.fromSeed(seed).derivePath("m/44'/0'/0'/0'").toWIF());
  expect(api().keypair("nonsense")).toBeUndefined();
});

test("actions about other accounts are published, and an error is reported once", async () => {
  const { app, controls, signIn } = host;
  signIn(controls.createAccount({ name: "anna" }));
  await new Promise<void>((done) => app.platform.prepare(() => done()));
  const { actions } = api();
  const outcome = (name: "subscribe" | "notificationsTurnOn" | "notificationsTurnOff" | "blocking" | "unblocking") =>
    new Promise<[result: any, error: unknown]>((done) =>
      actions[name](boris.address, (result, error) => done([result, error])),
    );
  const [followed] = await outcome("notificationsTurnOn");
  expect(followed).toMatchObject({ type: "subscribePrivate" });
  expect(controls.calls.some(({ call }) => call === "sendrawtransactionwithmessage")).toBe(true);
  expect((await outcome("notificationsTurnOff"))[0]).toMatchObject({ type: "subscribe" });
  signIn(null);
  expect(await outcome("blocking")).toEqual([null, "actions_address"]);

  const render = vi.fn();
  const explain = vi.spyOn(app.platform, "errorHandler").mockReturnValue("");
  actions.subscribeWithDialog(boris.address, render);
  const close = vi.fn();
  vi.mocked(menuDialog).mock.lastCall![0].items![1].action!(close);
  expect(close).toHaveBeenCalledOnce();
  await vi.waitFor(() => expect(render).toHaveBeenCalledExactlyOnceWith(null));
  expect(explain).toHaveBeenCalledExactlyOnceWith("actions_address", true);
});

test("accounts have names and links to their pages", async () => {
  const { app, controls } = host;
  controls.publish(boris.address, "userInfo", { n: "Boris K", b: "[]" });
  controls.mine();
  await app.hsdk.userInfo.load(boris.address);
  expect(api().name(boris.address)).toBe("Boris K");
  expect(api().authorlink(boris.address)).toBe("boris%20k");
  expect([api().name("unknown"), api().authorlink("unknown")]).toEqual([undefined, "authorn?address=unknown"]);
  expect(["B-o'b ж.", 0, 7].map((name) => api().clearname(name))).toEqual(["Bob .", "", 7]);
});
