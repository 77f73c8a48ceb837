import { playwright } from "@vitest/browser-playwright";
import { defineConfig, mergeConfig } from "vitest/config";
import type { Reporter } from "vitest/node";
import viteConfig from "../../vite.config.ts";
import { browserPath } from "../../tools/browser.js";

/** `npm run bench`: the speed of the chat engine in a real browser. Each `*.bench.ts` here reports with `withinBound`. */
const figures: Reporter = {
  onTestCaseResult(test) {
    for (const line of test.meta().figures ?? []) console.log(line);
    for (const error of test.result().errors ?? []) console.error(`${test.fullName}: ${error.message}`);
  },
};

export default mergeConfig(
  viteConfig,
  defineConfig({
    test: {
      include: ["tests/bench/*.bench.ts"],
      setupFiles: "tests/browser.ts",
      testTimeout: 600_000,
      fileParallelism: false,
      reporters: [figures],
      browser: {
        enabled: true,
        headless: true,
        provider: playwright({ launchOptions: { executablePath: browserPath } }),
        instances: [{ browser: "chromium" }],
      },
    },
  }),
);
