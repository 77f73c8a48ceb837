/** With Tor set to "Always", no request may leave the page without it. */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Page } from "playwright";
import { beforeAll, expect, inject, onTestFinished, test } from "vitest";
import { TOR_HEADER } from "../devnet/directRequests";
import { fakeDevices } from "../tools/browser.js";
import { waitForToast, openPage, useChromium } from "./chromium";
import { newAccount, readSettings } from "./people";
import { desktopShell, phoneShell } from "./shells";
import { button, chooseChatAction, composer, enterKey, openChatWith } from "./steps";

/** A part of the user agent, by which the local network recognises the requests of this browser. */
const BROWSER = "TorTest";
useChromium({ args: [...fakeDevices, `--user-agent=Mozilla/5.0 Chrome/156.0.0.0 ${BROWSER}`] });

async function control<T>(path: string, args?: unknown): Promise<T> {
  const request = args === undefined ? {} : { method: "POST", body: JSON.stringify(args) };
  const answer = await fetch(new URL(`devnet/tor/${path}`, inject("page")), request);
  return (await answer.json()) as T;
}

let proxyPort: number;
beforeAll(async () => {
  proxyPort = await control("port");
});

let reported = 0;
/** The requests that this browser has sent without Tor since the last call. */
async function sentDirectly(): Promise<string[]> {
  const requests = await control<string[]>("direct", [BROWSER]);
  const fresh = requests.slice(reported);
  reported = requests.length;
  return fresh;
}

const daemon = (answers = {}) => ({
  Tor: {
    getSettings: { mode: "neveruse", bridgeType: "NONE", isReady: false },
    getStatus: { state: "STOPPED", progress: 0 },
    configure: {},
    startDaemon: { proxyPort },
    isUseWithTor: { redirect: true },
    verifyTor: { isTor: true, ip: "185.220.101.7" },
    ...answers,
  },
});

/** Opens the page in a shell where the user has chosen this Tor mode before. */
const openShell = (mode: string, shell: (page: Page) => Promise<unknown>, path = "") =>
  openPage(path, {
    async prepare(page) {
      await page.addInitScript((value) => (localStorage["kavro-chat:tor_mode"] ??= value), JSON.stringify(mode));
      await shell(page);
    },
  });

/** The status beside the title of the chat list. */
const connecting = (page: Page) => button(page, /^Connecting\.{3}$/);

const waitForConnection = (page: Page) => button(page, /^Settings.*Connected/).waitFor();

const letDaemonStart = (page: Page) =>
  page.evaluate((port) => {
    shell.answers.Tor.startDaemon = { proxyPort: port };
    shell.emit("Tor", "bootstrapProgress", { progress: 100 });
    shell.emit("Tor", "stateChanged", { state: "RUNNING" });
  }, proxyPort);

test("the phone's chat waits until Tor runs, and sends everything through it, also after a forced reload", async () => {
  await sentDirectly();
  const [tora, ulla] = [await newAccount("Tora"), await newAccount("Ulla")];
  const page = await openShell("always", phoneShell(daemon({ startDaemon: { pending: true } })), "#/login");
  await enterKey(page, tora.phrase);
  await page.waitForFunction(() => shell.calls.some(({ name }) => name === "startDaemon"));
  await page.evaluate(() => {
    shell.emit("Tor", "stateChanged", { state: "STARTING" });
    shell.emit("Tor", "bootstrapProgress", { progress: 40 });
  });
  await connecting(page).waitFor();
  await button(page, "Tor module is starting").press("Enter");
  await page.getByRole("main").getByText("Bootstrapped 40%").waitFor();
  await letDaemonStart(page);
  await page.getByRole("main").getByText("185.220.101.7").waitFor();
  await waitForConnection(page);

  await button(page, /^Chats/).click();
  await openChatWith(page, "Ulla");
  await composer(page).fill("Nobody knows where I am");
  await button(page, /^Send$/).click();
  const sent = () => page.getByRole("main").getByRole("img", { name: "Sent" }).count();
  await expect.poll(sent).toBe(1);
  const choosing = page.waitForEvent("filechooser");
  await button(page, "Attach").click();
  await page.getByRole("menuitem", { name: "Photo or Video" }).click();
  await (await choosing).setFiles([{ name: "here.png", mimeType: "image/png", buffer: await page.screenshot() }]);
  await page.getByRole("dialog").getByRole("textbox").press("Enter");
  await expect.poll(sent).toBe(2);

  const hers = await openPage("#/login", { userAgent: "Somebody else's" });
  await enterKey(hers, ulla.phrase);
  await hers.getByText("Tora", { exact: true }).first().click();
  await button(hers, "Accept").click();
  await composer(hers).waitFor();
  await chooseChatAction(page, "Video call");
  await page.getByRole("dialog", { name: "Call without Tor?" }).getByText("the relay sees your IP address").waitFor();
  await page.getByRole("dialog").getByRole("button", { name: "Cancel" }).click();
  // waits until the history is back at the tab: a pending step back would undo the reload
  await page.waitForFunction(() => history.state.steps.count === 1);

  const devtools = await page.context().newCDPSession(page);
  await Promise.all([page.waitForEvent("load"), devtools.send("Page.reload", { ignoreCache: true })]);
  await connecting(page).waitFor();
  await letDaemonStart(page);
  await waitForConnection(page);
  expect(await sentDirectly()).toEqual([]);
});

test("stops the start if requests can't be sent through Tor, until the user turns Tor off", async () => {
  await sentDirectly();
  const page = await openShell("always", async (fresh) => {
    await phoneShell(daemon())(fresh);
    await fresh.addInitScript(() => Object.defineProperty(navigator, "serviceWorker", { value: undefined }));
  });
  await page.getByText("Service Workers not supported").waitFor();
  expect(await sentDirectly()).toEqual([]);
  await button(page, "Start without Tor").click();
  await button(page, "Turn off").click();
  await page.getByRole("link", { name: "Get Started" }).waitFor();
});

test("the desktop shell sends the page's requests through Tor, also after a reload", async () => {
  await sentDirectly();
  const status = { status: "started", info: "" };
  const desktop = desktopShell({ torConfigure: null, torGetStatus: status }, proxyPort);
  const page = await openShell("always", desktop, "#/login");
  await enterKey(page, (await newAccount("Wim")).phrase);
  await waitForConnection(page);
  await page.getByRole("banner").getByRole("button", { name: "Connected" }).waitFor(); // Tor, in the window's title bar
  await page.reload();
  await waitForConnection(page);
  expect(await sentDirectly()).toEqual([]);
});

/** Opens a server. `direct` lists the requests that have not come through Tor. */
async function openServer(answer: (request: IncomingMessage, response: ServerResponse) => void) {
  const direct: string[] = [];
  const server = createServer((request, response) => {
    if (!request.headers[TOR_HEADER]) direct.push(request.url!);
    response.setHeader("access-control-allow-origin", "*");
    answer(request, response);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return { direct, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

/** The response that the page gets from an address, or "nothing". */
const read = (page: Page, url: string) =>
  page.evaluate(
    (address) =>
      fetch(address).then(
        (answer) => answer.text(),
        () => "nothing",
      ),
    url,
  );

test("addresses, redirects, sockets and frames can't bypass Tor", async () => {
  const settings = { ...(await readSettings()), directHosts: ["localhost"] };
  const page = await openShell("always", async (fresh) => {
    const body = `globalThis.settings = ${JSON.stringify(settings)}`;
    await fresh.route("**/settings.js", (route) => route.fulfill({ body }));
    await phoneShell(daemon())(fresh);
  });
  await page.waitForFunction(() => shell.calls.some(({ name }) => name === "startDaemon"));
  const { direct, url } = await openServer((request, response) => {
    if (request.url!.startsWith("/away")) response.writeHead(302, { location: `${url}/picture` });
    response.end("answer");
  });
  await expect.poll(() => read(page, `${url}/picture?https://localhost`)).toBe("answer");
  expect(await read(page, `${url}/away`)).toBe("answer");
  await control("settings", { passRedirects: true });
  onTestFinished(() => control("settings", { passRedirects: false }));
  expect(await read(page, `${url}/away`)).toBe("nothing");
  const directHost = url.replace("127.0.0.1", "localhost");
  expect([await read(page, `${directHost}/direct`), await read(page, `${directHost}/away-from-direct`)]).toEqual([
    "answer",
    "nothing",
  ]);
  const refused = await page.evaluate(async (address) => {
    const directives: string[] = [];
    const both = new Promise<void>((resolve) =>
      document.addEventListener("securitypolicyviolation", ({ effectiveDirective }) => {
        directives.push(effectiveDirective);
        if (directives.length === 2) resolve();
      }),
    );
    new WebSocket(address.replace("http", "ws"));
    document.body.append(Object.assign(document.createElement("iframe"), { src: address.replace("http", "https") }));
    await both;
    return directives.sort();
  }, url);
  expect(refused).toEqual(["connect-src", "frame-src"]);
  expect(direct).toEqual(["/direct", "/away-from-direct"]);
});

test("in the mode Auto, the shell decides once for each host", async () => {
  const getSettings = { mode: "auto", bridgeType: "NONE", isReady: false };
  const page = await openShell("auto", phoneShell(daemon({ getSettings })));
  await page.waitForFunction(() => shell.calls.some(({ name }) => name === "startDaemon"));
  const { direct, url } = await openServer((_, response) => response.end("answer"));
  await expect.poll(() => read(page, `${url}/first`).then(() => direct.splice(0))).toEqual([]);
  expect([await read(page, `${url}/second`), direct]).toEqual(["answer", []]);
  const asked = await page.evaluate(() => shell.calls.filter(({ name }) => name === "isUseWithTor"));
  expect(asked).toMatchObject([{ options: { url: `${url}/first` } }]);
});

test("with Tor off, responses are streamed, and uploads report their progress", async () => {
  const page = await openShell("neveruse", phoneShell(daemon()));
  await page.waitForFunction(() => navigator.serviceWorker.controller);
  let film: ServerResponse | undefined;
  const { url } = await openServer((request, response) => {
    if (request.url === "/film") {
      film = response;
      film.write("the beginning");
    } else request.resume().on("end", () => response.end());
  });
  const reader = await page.evaluateHandle(async (address) => (await fetch(`${address}/film`)).body!.getReader(), url);
  const next = () => reader.evaluate(async (body) => new TextDecoder().decode((await body.read()).value));
  expect(await next()).toBe("the beginning");
  film!.end(", and the end");
  expect(await next()).toBe(", and the end");

  const progress = await page.evaluate(async (address) => {
    const upload = new XMLHttpRequest();
    let loaded = 0;
    upload.upload.onprogress = (event) => (loaded = event.loaded);
    upload.open("POST", address);
    upload.send("x".repeat(1_000_000));
    await new Promise((resolve) => (upload.onloadend = resolve));
    return loaded;
  }, url);
  expect(progress).toBe(1_000_000);
});

/** Must be the last test, since its direct requests at the end may still be running when another one begins. */
test("in the mode Always, sends nothing while Tor is missing, until the user turns it off", async () => {
  await sentDirectly();
  const olderShell = phoneShell({ App: undefined, StatusBar: undefined });
  const tilda = await newAccount("Tilda");
  const page = await openShell("always", olderShell, "#/login");
  const failures: Error[] = [];
  page.on("pageerror", (error) => failures.push(error));
  await Promise.all([waitForToast(page, "Nothing is sent until it runs"), enterKey(page, tilda.phrase)]);
  await button(page, "Tor network state — disabled").click();
  await page.getByRole("main").getByText("Error", { exact: true }).waitFor();
  await button(page, /Connecting/)
    .first()
    .waitFor(); // there may be two: on the account's tab, and beside the chat list
  expect(await sentDirectly()).toEqual([]);

  await page.getByRole("radio", { name: "Never" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Never" }).click();
  await waitForConnection(page);
  expect(await sentDirectly()).not.toEqual([]);
  expect(failures).toEqual([]);
});
