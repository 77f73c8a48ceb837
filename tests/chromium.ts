import { chromium, type Browser, type BrowserContext, type BrowserContextOptions, type Page } from "playwright";
import { afterAll, afterEach, beforeAll, inject } from "vitest";
import { browserPath, fakeDevices } from "../tools/browser.js";

let browser: Browser;

/** Starts a browser for all tests of a file. `args` are its command line arguments. */
export function useChromium({ args = fakeDevices } = {}): void {
  beforeAll(async () => {
    browser = await chromium.launch({ executablePath: browserPath, args });
  });
  afterEach(() => Promise.all(browser.contexts().map(closeProfile)));
  afterAll(() => browser.close());
}

/** Requests that are still intercepted when a test ends must not make it fail. */
async function closeProfile(context: BrowserContext): Promise<void> {
  const routed = [context, ...context.pages()];
  await Promise.allSettled(routed.map((each) => each.unrouteAll({ behavior: "ignoreErrors" }))); // a page may have crashed
  await context.close();
}

/** A new browser profile with empty storage. */
export async function newProfile(options: BrowserContextOptions = {}): Promise<BrowserContext> {
  const context = await browser.newContext(options);
  context.setDefaultTimeout(120_000);
  return context;
}

/** Waits for a text that disappears soon. The check runs in the page, which can't miss it. */
export const waitForToast = (page: Page, text: string) =>
  page.waitForFunction((wanted) => document.body.innerText.includes(wanted), text);

/** Opens the built page in a new browser profile. `prepare` runs before the page loads. */
export async function openPage(
  path = "",
  { prepare, ...options }: BrowserContextOptions & { prepare?: (page: Page) => Promise<unknown> } = {},
): Promise<Page> {
  const page = await (await newProfile(options)).newPage();
  await prepare?.(page);
  await page.goto(new URL(path, inject("page")).href);
  return page;
}
