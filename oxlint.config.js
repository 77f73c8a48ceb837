import { defineConfig } from "oxlint";

/** Each may use those before it. */
const layers = ["shared", "entities/platform", "entities/chat", "entities/auth", "features", "widgets", "pages", "app"];

export default defineConfig({
  plugins: ["typescript", "unicorn", "oxc", "import", "vue"],
  rules: { "import/no-cycle": "error" },
  overrides: layers.slice(0, -1).map((layer, i) => {
    const above = {
      regex: `[#/](${layers.slice(i + 1).join("|")})/`,
      message: "A layer may not use the layers above it.",
    };
    return { files: [`src/${layer}/**`], rules: { "no-restricted-imports": ["error", { patterns: [above] }] } };
  }),
});
