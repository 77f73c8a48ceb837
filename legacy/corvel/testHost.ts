/** For tests: a page of the older client with a real node client and queue, connected to the local network. */
import { vi } from "vitest";
import WebSocket from "ws";
import { accountFromKey, signRequest, type DevnetAccount } from "../../devnet/accounts";
import { startPlatform } from "../../devnet/platform/index";
import { bitcoin } from "#entities/platform/chain/index";
import { Api } from "#entities/platform/node/index";
import { Actions } from "#entities/platform/queue/index";
import { settings } from "#shared/config/settings";
import { uploadImage } from "#entities/platform/imageUpload";
import { addDisplays } from "../display/index";
import { hSDK } from "../sdk/index";
import type { Host } from "./host";
import { Platform } from "./platform";

export const alice = accountFromKey("a1".repeat(32));
export const boris = accountFromKey("b2".repeat(32));

/** The arguments that a function passes to its callback. */
export const answerOf = (call: (done: (...answer: any[]) => void) => unknown) =>
  new Promise<any[]>((done) => void call((...answer) => done(answer)));

export async function openHost() {
  const { controls, proxies, imageHost, close } = await startPlatform();
  settings.imageHost = imageHost;
  const stored = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, String(value)),
    removeItem: (key: string) => void stored.delete(key),
    key: (index: number) => [...stored.keys()][index] ?? null,
    get length() {
      return stored.size;
    },
  });
  vi.stubGlobal("requestAnimationFrame", (run: () => void) => setTimeout(run));
  vi.stubGlobal("WebSocket", WebSocket);
  const page = new EventTarget();
  for (const name of ["addEventListener", "removeEventListener", "dispatchEvent"] as const)
    vi.stubGlobal(name, page[name].bind(page));
  vi.stubGlobal("location", { search: "" });
  const documentElement = { classList: { toggle() {}, contains: () => false }, setAttribute() {} };
  vi.stubGlobal("document", {
    documentElement,
    getElementById: () => null,
    querySelector: () => null,
    querySelectorAll: () => [],
    getElementsByClassName: () => [],
  });
  vi.stubGlobal("getComputedStyle", () => ({}));
  const app = {
    options: { listofproxies: proxies },
    localization: { key: "en", e: (key: string) => key },
    nav: {
      api: { load: vi.fn(), go: vi.fn(), links: vi.fn(), history: { removeParametersFromHref: (href) => href } },
      addParameters: vi.fn(),
      removeParameters: vi.fn(),
    },
    imageUploader: { upload: ({ base64 }) => uploadImage(base64) },
  } as Partial<Host> as Host;
  vi.stubGlobal("app", app); // chain records read the signed-in address from it
  addDisplays();

  function signIn(account: DevnetAccount | null): void {
    const keyPair = account && bitcoin.ECPair.fromPrivateKey(Buffer.from(account.privateKey, "hex"));
    app.user = {
      address: { value: account?.address ?? null },
      key: { value: keyPair?.publicKey ?? null },
      private: { value: keyPair?.privateKey ?? null },
      keys: keyPair && (() => keyPair),
      keysPairFromPrivate: (text) =>
        /^[\da-f]{64}$/.test(text) ? bitcoin.ECPair.fromPrivateKey(Buffer.from(text, "hex")) : null,
      isState: (done) => done(Boolean(account)),
      ...(account && { getstate: () => 1, signature: (scope?: string) => signRequest(account, scope) }),
    };
  }

  signIn(null);
  app.api = new Api(app);
  app.Actions = new Actions(app, app.api);
  app.hsdk = new hSDK({ api: app.api, app });
  await app.api.initIf();
  app.platform = new Platform(app);

  async function end(): Promise<void> {
    app.platform.clear();
    app.Actions.destroy();
    app.api.destroy();
    await close();
    vi.unstubAllGlobals();
  }
  return { app, controls, stored, signIn, end };
}
