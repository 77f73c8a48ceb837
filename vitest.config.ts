import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import type { Reporter } from "vitest/node";
import { browserPath, fakeDevices } from "./tools/browser.js";

const base = { extends: "./vite.config.ts" };
/** Long timeouts, for busy machines. Tests that pass don't take longer. */
const longTimeouts = { testTimeout: 240_000, hookTimeout: 240_000, expect: { poll: { timeout: 60_000 } } };
/** These run after the tests without a browser, and only a few files at a time, since browsers slow each other down. */
const inBrowser = { ...longTimeouts, retry: 1, sequence: { groupOrder: 1 }, maxWorkers: 4 };
/**
 * Names the tests that passed only at the second try, and why the first one failed: the page may have a fault that appears only
 * now and then.
 */
const retryReporter: Reporter = {
  onTestRunEnd(files) {
    const tests = files.flatMap((file) => [...file.children.allTests()]);
    for (const test of tests.filter((one) => one.diagnostic()?.flaky)) {
      const [{ message, stacks }] = test.result().errors!;
      console.warn(
        `Passed at the second try: ${test.module.relativeModuleId} > ${test.fullName}\n${message}`,
        stacks?.[0],
      );
    }
  },
};

export default defineConfig({
  test: {
    silent: "passed-only",
    reporters: ["default", retryReporter],
    /** Ignores reads that are still running when a test closes its database. */
    onUnhandledError: ({ name }) => name !== "DatabaseClosedError",
    projects: [
      {
        ...base,
        test: {
          ...longTimeouts,
          name: "logic",
          setupFiles: ["tests/node.ts", "tests/texts.ts", "tests/pollTimeout.ts"],
          include: ["{src,devnet,legacy}/**/*.test.ts"],
          exclude: ["**/*.browser.test.ts"],
        },
      },
      {
        ...base,
        // else Vite would find them during a test and reload the page
        optimizeDeps: { include: ["jquery", "linkify-html", "linkifyjs"] },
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
