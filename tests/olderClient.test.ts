/** A page of the older client: it loads the built scripts, and makes the platform object with a host of its own. */
import { expect, test } from "vitest";
import type { hSDK } from "../legacy/sdk/index.ts";
import type { Platform } from "../legacy/corvel/platform.ts";
import type { Api } from "../src/entities/platform/node/index.ts";
import type { Actions } from "../src/entities/platform/queue/index.ts";
import { openPage, useChromium } from "./chromium";

useChromium();

interface OlderClient {
  app: any; // what belongs to the page of the older client
  Platform: typeof Platform;
  Api: typeof Api;
  Actions: typeof Actions;
  hSDK: typeof hSDK;
}

test("the object is complete without the libraries that such a page may have, and starts", async () => {
  const page = await openPage();
  await page.waitForFunction(() => "ResoursesDB" in globalThis && "hSDK" in globalThis && "Api" in globalThis);
  for (const name of ["functions", "corvel"]) await page.addScriptTag({ url: `./legacy/${name}.js` });
  const modules = await page.evaluate(async () => {
    const { app: messenger, Platform, Api, Actions, hSDK } = globalThis as unknown as OlderClient;
    const user = {
      address: { value: null },
      keys: null,
      isState: (done: (isSignedIn: boolean) => void) => done(false),
    };
    const host: any = { options: messenger.options, user, localization: { key: "en", e: (key: string) => key } };
    (globalThis as unknown as OlderClient).app = host;
    host.api = new Api(host);
    host.Actions = new Actions(host, host.api);
    host.hsdk = new hSDK({ api: host.api, app: host });
    host.platform = new Platform(host);
    await new Promise<void>((done, fail) =>
      host.platform.prepare((_result: unknown, error?: unknown) => (error ? fail(error) : done())),
    );
    return Object.keys(host.platform.sdk);
  });
  expect(modules).toContain("addresses");
});
