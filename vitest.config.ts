import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import { browserPath, fakeDevices } from "./tools/browser.js";

const base = { extends: "./vite.config.ts" };
/** Patience costs nothing while all is well. */
const patient = { testTimeout: 240_000, hookTimeout: 240_000, expect: { poll: { timeout: 60_000 } } };
/** After the tests that need no browser, and a few files at a time: browsers make each other wait. */
const inBrowser = { ...patient, sequence: { groupOrder: 1 }, maxWorkers: 4 };

export default defineConfig({
  test: {
    silent: "passed-only",
    /** What still reads when a test closes its database fails late, and is nobody's failure. */
    onUnhandledError: ({ name }) => name !== "DatabaseClosedError",
    projects: [
      {
        ...base,
        test: {
          ...patient,
          name: "logic",
          setupFiles: ["tests/node.ts", "tests/texts.ts", "tests/pollTimeout.ts"],
          include: ["{src,devnet,legacy}/**/*.test.ts"],
          exclude: ["**/*.browser.test.ts"],
        },
      },
      {
        ...base,
        optimizeDeps: { include: ["jquery"] }, // found later, it reloads the page in the middle of a test
        test: {
          ...inBrowser,
          name: "browser",
          include: ["{src,legacy}/**/*.browser.test.ts"],
          setupFiles: ["tests/texts.ts", "tests/browser.ts", "tests/pollTimeout.ts"],
          browser: {
            enabled: true,
            headless: true,
            provider: playwright({ launchOptions: { executablePath: browserPath, args: fakeDevices } }),
            instances: [{ browser: "chromium" }],
          },
        },
      },
      {
        ...base,
        test: {
          ...inBrowser,
          name: "page",
          include: ["tests/*.test.ts"],
          globalSetup: "tests/preview.ts",
        },
      },
      {
        ...base,
        test: {
          ...inBrowser,
          name: "chat",
          include: ["tests/chat/*.test.ts"],
          globalSetup: "tests/chat/servePage.ts",
        },
      },
    ],
  },
});
