import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import { browserPath } from "./tools/browser.js";

const base = { extends: "./vite.config.ts" };

export default defineConfig({
  test: {
    silent: "passed-only",
    projects: [
      {
        ...base,
        test: { name: "logic", include: ["{src,devnet,legacy}/**/*.test.ts"], exclude: ["**/*.browser.test.ts"] },
      },
      {
        ...base,
        test: {
          name: "browser",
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
        test: { name: "page", include: ["tests/*.test.ts"], globalSetup: "tests/preview.ts", testTimeout: 30_000 },
      },
      {
        ...base,
        test: {
          name: "chat",
          include: ["tests/chat/*.test.ts"],
          globalSetup: "tests/chat/servePage.ts",
          testTimeout: 60_000,
        },
      },
    ],
  },
});
