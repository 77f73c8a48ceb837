/** Tests the built scripts on a page of the older client, which creates the platform object with its own host. */
import { createRequire } from "node:module";
import type { Page } from "playwright";
import { expect, inject, test } from "vitest";
import { accountFromKey } from "../devnet/accounts";
import type { ChatCore } from "../legacy/corvel/chat/core";
import type { Host } from "../legacy/corvel/host";
import type { Platform } from "../legacy/corvel/platform";
import type { hSDK } from "../legacy/sdk/index";
import type { bitcoin } from "#entities/platform/chain/index";
import type { Api } from "#entities/platform/node/index";
import type { Actions } from "#entities/platform/queue/index";
import { LAST_LEGACY_SCRIPTS } from "#entities/platform/lastScriptNames";
import { LEGACY_SCRIPTS } from "#entities/platform/scriptNames";
import { openPage, useChromium } from "./chromium";
import { control } from "./people";

useChromium();

interface OlderClient {
  app: Host;
  bitcoin: typeof bitcoin;
  Platform: typeof Platform;
  Api: typeof Api;
  Actions: typeof Actions;
  hSDK: typeof hSDK;
}
declare global {
  var older: OlderClient & {
    /** Changes the account, and restarts the platform. */
    signIn(privateKey: string | null): Promise<void>;
    /** All notifications of the chat component. */
    notified: [name: string, ...values: unknown[]][];
  };
}

/** A fake chat component, which records its notifications. */
function chatComponent(): void {
  const { app } = globalThis as unknown as OlderClient;
  const record = (name: string) => {
    return async (...values: unknown[]) => void older.notified.push([name, ...values]);
  };
  const names = ["update", "hideOptimization", "hideInParent", "externalLink", "destroyExternalLink", "connect"];
  customElements.define(
    "matrix-element",
    class extends HTMLElement {
      connectedCallback(): void {
        const core = Object.fromEntries(names.map((name) => [name, record(name)]));
        app.platform.matrixchat.link(core as unknown as ChatCore);
      }
    },
  );
}

async function openOlderClient(path = ""): Promise<Page> {
  const page = await openPage(path);
  await page.waitForFunction(() => "ResoursesDB" in globalThis && "hSDK" in globalThis && "Api" in globalThis);
  for (const url of LAST_LEGACY_SCRIPTS) await page.addScriptTag({ url });
  await page.evaluate(async () => {
    globalThis.older = globalThis as unknown as typeof older;
    const { app: messenger, bitcoin, Platform, Api, Actions, hSDK } = older;
    const user = (privateKey?: string | null) => {
      const bytes = Uint8Array.from(privateKey?.match(/../g) ?? [], (digits) => parseInt(digits, 16));
      const keyPair = privateKey ? bitcoin.ECPair.fromPrivateKey(bytes) : null;
      const address = keyPair && bitcoin.payments.p2pkh({ pubkey: keyPair.publicKey }).address!;
      const hex = (data: Uint8Array) => [...data].map((byte) => byte.toString(16).padStart(2, "0")).join("");
      const signature = (scope?: string) => {
        const scopeCode = hex(new TextEncoder().encode(scope || "halvoraproxy"));
        const nonce = `date=${new Date().toISOString()},exp=360,s=${scopeCode}`;
        const signed = hex(keyPair!.sign(bitcoin.crypto.sha256(nonce)));
        return { nonce, signature: signed, pubkey: hex(keyPair!.publicKey), address, v: 1 };
      };
      return {
        address: { value: address },
        key: { value: keyPair && keyPair.publicKey },
        private: { value: keyPair && bytes },
        keys: keyPair && (() => keyPair),
        isState: (done: (isSignedIn: boolean) => void) => done(Boolean(keyPair)),
        signature: keyPair ? signature : undefined,
      };
    };
    const nav = { api: { load() {}, go() {}, links() {} }, addParameters() {}, removeParameters() {} };
    const localization = { key: "en", e: (key: string) => `text of ${key}` };
    const host = { options: messenger.options, user: user(), nav, localization } as unknown as Host;
    older.app = host;
    older.notified = [];
    host.api = new Api(host);
    host.Actions = new Actions(host, host.api);
    host.hsdk = new hSDK({ api: host.api, app: host });
    host.platform = new Platform(host);
    const ended = (start: Platform["prepare"]) =>
      new Promise<void>((done, fail) => start((_result, error) => (error ? fail(error) : done())));
    older.signIn = (privateKey) => {
      Object.assign(host.user, user(privateKey));
      return ended(host.platform.restart);
    };
    await ended(host.platform.prepare);
  });
  return page;
}

test("the platform works without optional libraries, and warns once that the chat is missing", async () => {
  const page = await openOlderClient();
  const warnings: string[] = [];
  page.on("console", (message) => {
    if (message.type() === "warning") warnings.push(message.text());
  });
  const { privateKey } = accountFromKey("a1".repeat(32));
  for (const key of [privateKey, null, privateKey]) await page.evaluate((next) => older.signIn(next), key);
  expect(await page.evaluate(() => Object.keys(older.app.platform.sdk))).toContain("addresses");
  // browsers warn of sockets that close before they open, and the local network has no tags
  const isExpected = (text: string) => /^WebSocket|tags not loaded/.test(text);
  expect(warnings.filter((text) => !isExpected(text))).toEqual([expect.stringContaining("chat")]);
});

test("after a change of the account, no data of the previous one is left, and events are handled once", async () => {
  const page = await openOlderClient("?connect=somebody");
  await page.route("**/chat/matrix-element.min.js*", (route) =>
    route.fulfill({ contentType: "text/javascript", body: `(${chatComponent})()` }),
  );
  await page.evaluate(() => {
    const place = document.createElement("div");
    place.id = "matrix";
    document.body.append(place);
  });
  const shown = page.locator("#matrix matrix-element");
  const [alice, boris] = ["a1", "b2"].map((byte) => accountFromKey(byte.repeat(32)));

  await page.evaluate((key) => older.signIn(key), alice.privateKey);
  await expect.poll(() => shown.getAttribute("privatekey")).toBe(alice.privateKey);
  await expect.poll(() => page.evaluate(() => older.notified.filter(([name]) => name === "connect"))).toHaveLength(1);
  const wallet = await page.evaluate(() => older.app.platform.sdk.addresses.storage.addresses);
  expect(wallet).toHaveLength(10);

  await page.evaluate(() => older.signIn(null));
  const left = await page.evaluate(() => {
    const seen = new Set<unknown>([older.app]);
    const texts: string[] = [document.documentElement.outerHTML];
    const collect = (value: unknown): void => {
      if (typeof value === "string") texts.push(value);
      if (typeof value !== "object" || !value || value instanceof Node || seen.has(value)) return;
      seen.add(value);
      Object.values(value).forEach(collect);
    };
    const { sdk, matrixchat, cryptography } = older.app.platform;
    [sdk, matrixchat, cryptography].forEach(collect);
    return texts.join("\n");
  });
  for (const trace of [alice.privateKey, alice.address, ...wallet]) expect(left).not.toContain(trace);
  expect(await shown.count()).toBe(0);

  await page.evaluate((key) => older.signIn(key), boris.privateKey);
  await expect.poll(() => shown.getAttribute("address")).toBe(boris.address);
  const notified = await page.evaluate(() => {
    older.notified.length = 0;
    const ws = older.app.platform.ws!;
    ws.getMissed = async () => void older.notified.push(["getMissed"]);
    for (const event of ["blur", "focus"]) dispatchEvent(new Event(event));
    for (const listener of Object.values(ws.messages["new block"].clbks)) listener?.({}, null);
    return older.notified.map(([name]) => name);
  });
  expect(notified).toEqual(["getMissed", "update"]);
});

test("an incoming payment plays a sound, is shown at once, and is in the list after a restart", async () => {
  const [alice, boris] = ["a1", "b2"].map((byte) => accountFromKey(byte.repeat(32)));
  await control("createAccount", { secret: boris.privateKey, name: "Oleg", coins: 50 });
  const [page, other] = [await openOlderClient(), await openOlderClient()];
  await page.evaluate((key) => older.signIn(key), alice.privateKey);
  await expect.poll(() => page.evaluate(() => Object.keys(older.app.platform.ws!.connected))).toEqual([alice.address]);
  await page.evaluate(() => {
    dispatchEvent(new Event("blur"));
    Object.assign(globalThis, { ion: { sound: { play: (name: string) => older.notified.push(["sound", name]) } } });
  });

  await other.evaluate((key) => older.signIn(key), boris.privateKey);
  const txid = await other.evaluate(
    async ([from, to]) => {
      const payment = new (globalThis as any).kits.c.transaction();
      payment.source.set([from]);
      payment.reciever.set([{ address: to, amount: 2 }]);
      return (await older.app.Actions.addActionAndSendIfCan(payment, 0, from)).transaction;
    },
    [boris.address, alice.address],
  );
  await control("mine");
  await page.locator(".fastMessage .adr", { hasText: "Oleg" }).waitFor();
  expect(await page.evaluate(() => older.notified)).toContainEqual(["sound", "water_droplet"]);
  await page.evaluate((key) => older.signIn(key), alice.privateKey);
  expect(await page.locator(".fastMessage").count()).toBe(0);
  const listed = await page.evaluate((id) => older.app.platform.sdk.notifications.find(id!)?.user.name, txid);
  expect(listed).toBe("Oleg");
});

test("every error code has a text, and the preview of a malicious page runs no scripts and loads nothing", async () => {
  const page = await openOlderClient();
  const requests: string[] = [];
  page.on("request", (request) => requests.push(request.url()));
  const og = {
    title: "<img src='https://evil.example/a' onerror='isHarmed = true'>Birds",
    description: "<a href='https://evil.example/b'>you</a><iframe src='https://evil.example/c'></iframe>",
  };
  await control("answer", "urlPreview", { og });
  const { texts, html } = await page.evaluate(async () => {
    const { errors, errorHandlerSimple, sdk } = older.app.platform;
    const preview = await sdk.remote.getnew("https://evil.example/page");
    const place = document.createElement("div");
    place.innerHTML = [preview!.title, preview!.description].join(" ");
    document.body.append(place);
    await new Promise((done) => setTimeout(done, 500));
    const codes = Object.keys(errors).filter((code) => code !== "money"); // that one explains itself in a dialog
    return { texts: codes.map((code) => errorHandlerSimple(code)), html: place.innerHTML };
  });
  expect(html).toContain("Birds");
  expect(html).not.toContain("<");
  expect(requests.filter((url) => url.includes("evil"))).toEqual([]);
  expect(texts.filter((text) => !text)).toEqual([]);
  await page.evaluate(() => older.app.platform.errorHandler("network"));
  await page.locator(".sitemessage", { hasText: "text of e13230" }).waitFor();
});

test("a link to the platform's site is replaced by the post, or by a frame without the application", async () => {
  const page = await openOlderClient();
  await page.addScriptTag({ url: "./legacy/widgets.js" });
  const [post, frame] = await page.evaluate(() => {
    const opened: unknown[] = [];
    older.app.nav.api.load = ({ id, essenseData }) => void opened.push(id, essenseData);
    return [older.app, undefined].map((host) => {
      Object.assign(globalThis, { HALVORAINSTANCE: host });
      const place = document.body.appendChild(document.createElement("div"));
      place.setAttribute("href", "https://site.example/post?s=abc");
      older.app.platform.ui.embeding(place);
      return [...opened.splice(0), place.querySelector("iframe")?.src];
    });
  });
  expect(post).toEqual(["lenta", expect.objectContaining({ txids: ["abc"], openapi: true }), undefined]);
  expect(frame).toEqual([expect.stringContaining("id=abc")]);
});

test("the scripts work on a separate page under the messenger's content security policy", async () => {
  const start = await (await fetch(inject("page"))).text();
  const policy = /<meta\s+http-equiv="Content-Security-Policy"[^>]*>/.exec(start)![0];
  const scripts = ["./settings.js", "./library.js", ...LEGACY_SCRIPTS, ...LAST_LEGACY_SCRIPTS];
  const body = `<!doctype html><meta charset="utf-8">${policy}<body>${scripts.map((src) => `<script src="${src}"></script>`).join("")}`;
  const complaints: string[] = [];
  const page = await openPage("old-client.html", {
    prepare: async (opened) => {
      opened.on("console", (message) => complaints.push(message.text()));
      opened.on("pageerror", ({ message }) => complaints.push(message));
      await opened.route("**/old-client.html", (route) => route.fulfill({ contentType: "text/html", body }));
      const path = createRequire(import.meta.url).resolve("jquery");
      await opened.route("**/library.js", (route) => route.fulfill({ contentType: "text/javascript", path }));
    },
  });
  const found = await page.evaluate(async () => {
    const { dialog, jQuery, Parameter, wnd } = globalThis as any;
    const app = { localization: { e: (key: string) => key } };
    const content = new Parameter({ type: "values", possibleValues: ["a", "b"] }).input();
    const element = await new Promise<any>(
      (clbk) => new wnd({ app, content, clbk: (_: unknown, el: any) => clbk(el) }),
    );
    const question = new dialog({ html: "<b>Sure?</b>" });
    return [element.find(".vc_value").length, question.el.find("b").text(), jQuery.browser.webkit];
  });
  expect(found).toEqual([3, "Sure?", true]);
  expect(complaints).toEqual([]);
});
