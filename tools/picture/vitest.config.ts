import { defineConfig } from "vitest/config";

/** `npm run picture` takes the screenshot for the README. */
export default defineConfig({
  test: {
    projects: [
      {
        extends: "./vite.config.ts",
        root: ".",
        test: {
          name: "picture",
          include: ["tools/picture/take.ts"],
          globalSetup: "tests/preview.ts",
          testTimeout: 240_000,
        },
      },
    ],
  },
});
