import { playwright } from "@vitest/browser-playwright";
import { defineConfig } from "vitest/config";
import type { Reporter } from "vitest/node";
import { browserPath } from "../../tools/browser.js";

/** `npm run bench` measures the speed of the chat engine in a real browser. This prints the results of `withinBound`. */
const figures: Reporter = {
  onTestCaseResult(test) {
    for (const line of test.meta().figures ?? []) console.log(line);
    for (const error of test.result().errors ?? []) console.error(`${test.fullName}: ${error.message}`);
  },
};

process.env.NODE_ENV = "production"; // Vue's development code is several times slower

const base = { extends: "./vite.config.ts", root: "." };

export default defineConfig({
  test: {
    reporters: [figures],
    fileParallelism: false,
    projects: [
      {
        ...base,
        test: {
          name: "engine",
          include: ["tests/bench/*.bench.ts"],
          setupFiles: "tests/browser.ts",
          testTimeout: 600_000,
          browser: {
            enabled: true,
            headless: true,
            fileParallelism: false,
            provider: playwright({ launchOptions: { executablePath: browserPath } }),
            instances: [{ browser: "chromium" }],
          },
        },
      },
      {
        ...base,
        test: {
          name: "page",
          include: ["tests/bench/page/*.bench.ts"],
          globalSetup: "tests/preview.ts",
          testTimeout: 600_000,
        },
      },
    ],
  },
});
