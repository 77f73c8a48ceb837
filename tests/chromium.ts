import { chromium, type Browser, type BrowserContext, type BrowserContextOptions, type Page } from "playwright";
import { afterAll, afterEach, beforeAll, inject } from "vitest";
import { browserPath, fakeDevices } from "../tools/browser.js";

let browser: Browser;

/** Gives the tests of a file one browser; `args` are those of its command line. */
export function useChromium({ args = fakeDevices } = {}): void {
  beforeAll(async () => {
    browser = await chromium.launch({ executablePath: browserPath, args });
  });
  afterEach(() => Promise.all(browser.contexts().map(closeProfile)));
  afterAll(() => browser.close());
}

/** What still passes through a test's hands when it ends is nobody's failure. */
async function closeProfile(context: BrowserContext): Promise<void> {
  const routed = [context, ...context.pages()];
  await Promise.allSettled(routed.map((each) => each.unrouteAll({ behavior: "ignoreErrors" }))); // a page may have crashed
  await context.close();
}

/** A browser profile of its own: nothing is shared with others. */
export async function newProfile(options: BrowserContextOptions = {}): Promise<BrowserContext> {
  const context = await browser.newContext(options);
  context.setDefaultTimeout(120_000);
  return context;
}

/** A notice that goes away by itself: only the page is quick enough to see it for sure. */
export const notice = (page: Page, text: string) =>
  page.waitForFunction((wanted) => document.body.innerText.includes(wanted), text);

/** A person's own window on the built page: nothing is shared with other windows. `prepare` runs before the page loads. */
export async function openPage(
  path = "",
  { prepare, ...options }: BrowserContextOptions & { prepare?: (page: Page) => Promise<unknown> } = {},
): Promise<Page> {
  const page = await (await newProfile(options)).newPage();
  await prepare?.(page);
  await page.goto(new URL(path, inject("page")).href);
  return page;
}
