import { defineConfig } from "oxlint";

/** The older client's pages use the messenger's code, never the other way. */
const olderClient = {
  regex: "\\.\\./legacy/",
  message: "The messenger may not import code of the older client.",
};

/** Each layer may import from those before it. */
const layers = ["shared", "entities/platform", "entities/chat", "entities/auth", "features", "widgets", "pages", "app"];

export default defineConfig({
  plugins: ["typescript", "unicorn", "oxc", "import", "vue"],
  rules: { "import/no-cycle": "error" },
  overrides: layers.map((layer, i) => {
    const above = layers.slice(i + 1).map((name) => ({
      regex: `[#/]${name}/`,
      message: "A layer may not use the layers above it.",
    }));
    const patterns = [olderClient, ...above];
    return { files: [`src/${layer}/**`], rules: { "no-restricted-imports": ["error", { patterns }] } };
  }),
});
