/** The built scripts for pages of the older client, in a browser and with the local network. */
import type { Page } from "playwright";
import { expect, test } from "vitest";
import type { bitcoin } from "#entities/platform/chain/index";
import type { Actions } from "#entities/platform/queue/index";
import type { Api, PlatformApp } from "#entities/platform/node/index";
import type * as desktop from "../legacy/desktop/index";
import type { hShare } from "../legacy/display/index";
import type { Share, UserInfo } from "#entities/platform/records/index";
import type { hSDK } from "#entities/platform/sdk/index";
import type { edjsHTMLCnt } from "../legacy/article/index";
import type { truncateString } from "../legacy/lib/format";
import type { AJAX } from "../legacy/http/index";
import type { superXSS } from "../legacy/lib/index";
import { openPage, useChromium } from "./chromium";
import { control } from "./people";

interface Scripts {
  app: PlatformApp & ConstructorParameters<typeof Actions>[0];
  bitcoin: typeof bitcoin;
  superXSS: typeof superXSS;
  Actions: typeof Actions;
  Api: typeof Api;
  UserInfo: typeof UserInfo;
  hSDK: typeof hSDK;
}
type Records = typeof desktop & { Share: typeof Share; AJAX: typeof AJAX };

interface Functions {
  truncateString: typeof truncateString;
  edjsHTMLCnt: typeof edjsHTMLCnt;
}
declare global {
  var scripts: Scripts & { api: Api };
}

useChromium();

/** Loads functions.js, which the messenger loads only when the page is idle. */
async function loadFunctions(page: Page): Promise<void> {
  await page.waitForFunction(() => "ResoursesDB" in globalThis && "hSDK" in globalThis);
  await page.addScriptTag({ url: "./legacy/functions.js" });
}

test("a profile can be published and loaded with the scripts", async () => {
  const page = await openPage();
  await page.waitForFunction(() => "ResoursesDB" in globalThis && "hSDK" in globalThis);
  const address = await page.evaluate(async () => {
    globalThis.scripts = globalThis as unknown as typeof scripts;
    const { app, Api, bitcoin } = scripts;
    const keys = bitcoin.ECPair.makeRandom();
    app.user.address.value = bitcoin.payments.p2pkh({ pubkey: keys.publicKey }).address!;
    app.user.keys = () => keys;
    scripts.api = new Api(app);
    await scripts.api.initIf();
    return app.user.address.value;
  });
  await control("giveCoins", address, 1);
  await control("mine");

  const transaction = await page.evaluate(async () => {
    const { app, api, Actions, superXSS, UserInfo } = scripts;
    const profile = new UserInfo();
    profile.name.set(superXSS("Alice<script>"));
    const queue = new Actions(app, api);
    queue.init();
    const action = await queue.addActionAndSendIfCan(profile);
    await action.processingWithIteractions(true);
    return action.transaction;
  });
  expect(transaction).toMatch(/^[\da-f]{64}$/);
  await control("mine");

  const found = await page.evaluate(async (owner) => {
    const { app, api, hSDK } = scripts;
    const { userInfo } = new hSDK({ api, app });
    await userInfo.load([owner]);
    return userInfo.get(owner)?.name;
  }, address);
  expect(found).toBe("Alice&lt;script&gt;");
});

test("functions.js works with the modules that the other scripts have published", async () => {
  const page = await openPage();
  await loadFunctions(page);
  const [text, html] = await page.evaluate(() => {
    const { truncateString, edjsHTMLCnt } = globalThis as unknown as Functions;
    const blocks = [{ type: "paragraph", data: { text: "a<script>b</script>" } }];
    return [truncateString("Hello w&ouml;<b>nder</b>ful world", 28, false), edjsHTMLCnt(null)().parse({ blocks })];
  });
  expect(text).toBe("Hello wönderful...");
  expect(html).toBe('<div class="article_body"><p>ab</p></div>');
});

test("records and their display classes find the functions of the other scripts", async () => {
  const page = await openPage();
  await loadFunctions(page);
  const shown = await page.evaluate(() => {
    const { Share, AJAX, System16, IpcBridge, WssDummy } = globalThis as unknown as Records;
    const post = new Share("en");
    post.caption.set("<b>Birds</b>");
    post.url.set("peertube://video.example/birds");
    post.images.set(["https://evil.example/a.png"]);
    const { renders, images } = post.alias() as hShare;
    const classes = [AJAX, System16, IpcBridge, WssDummy].map(({ name }) => Boolean(name));
    return { operation: post.typeop(), text: renders.text(), images, fingerprint: post.shash().length, classes };
  });
  const classes = Array(4).fill(true);
  expect(shown).toEqual({ operation: "video", text: "Birds", images: [], fingerprint: 64, classes });
});
