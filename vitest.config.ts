import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import { browserPath } from "./tools/browser.js";

const base = { extends: "./vite.config.ts" };
/** Browsers and the real home server have their moods on a busy machine. A landing asks twice; at the desk, once is enough. */
const retry = process.env.CI ? 1 : 0;

export default defineConfig({
  test: {
    silent: "passed-only",
    projects: [
      {
        ...base,
        test: {
          name: "logic",
          retry,
          include: ["{src,devnet,legacy}/**/*.test.ts"],
          exclude: ["**/*.browser.test.ts"],
        },
      },
      {
        ...base,
        test: {
          name: "browser",
          retry,
          include: ["src/**/*.browser.test.ts"],
          setupFiles: "tests/browser.ts",
          browser: {
            enabled: true,
            headless: true,
            provider: playwright({ launchOptions: { executablePath: browserPath } }),
            instances: [{ browser: "chromium" }],
          },
        },
      },
      {
        ...base,
        test: {
          name: "page",
          retry,
          include: ["tests/*.test.ts"],
          globalSetup: "tests/preview.ts",
          testTimeout: 30_000,
        },
      },
      {
        ...base,
        test: {
          name: "chat",
          retry,
          include: ["tests/chat/*.test.ts"],
          globalSetup: "tests/chat/servePage.ts",
          testTimeout: 60_000,
        },
      },
    ],
  },
});
