import { readdirSync } from "node:fs";
import { resolve } from "node:path";
import vue from "@vitejs/plugin-vue";
import { defineConfig, type Plugin } from "vite";
import { classicScripts } from "./tools/classicScripts.ts";
import { devnet } from "./tools/devnet.ts";
import { folderPages } from "./tools/folderPages.ts";
import { hoverForMouse } from "./tools/hoverForMouse.ts";

/** Modules that first pages load besides the entry: for signed-in users, and by language. src/app/beforePaint.ts preloads them. */
const PRELOADED = {
  "signed-in": ["app/signedIn/signedIn.ts", "pages/chat/ChatPage.vue"],
  en: ["shared/i18n/en/index.ts"],
  ru: ["shared/i18n/ru/index.ts"],
};

/** Inserts before-paint.js last in the head: it blocks rendering, and the browser has requested all other files by then. */
const beforePaint: Plugin = {
  name: "before-paint",
  transformIndexHtml: {
    order: "post",
    handler(_html, { bundle = {}, chunk: entry }) {
      const filesOf = (modules: string[]) => {
        const files = new Set<string>();
        const add = (name: string) => {
          const file = bundle[name];
          if (file?.type !== "chunk" || file === entry || files.has(name)) return;
          files.add(name);
          for (const style of file.viteMetadata?.importedCss ?? []) files.add(style);
          file.imports.forEach(add);
        };
        for (const [name, file] of Object.entries(bundle))
          if (file.type === "chunk" && modules.some((module) => file.facadeModuleId?.endsWith(`/src/${module}`)))
            add(name);
        return [...files].join(" ");
      };
      const lists = Object.entries(PRELOADED).map(([name, modules]) => [`data-${name}`, filesOf(modules)]);
      const attrs = { src: "./before-paint.js", ...Object.fromEntries(lists) };
      return [{ tag: "script", attrs, injectTo: "head" }];
    },
  },
};

const legacy = () => readdirSync("legacy").filter((name) => name.endsWith(".ts"));

/** Removes the Matrix library's widgets and other unused parts that its index exports. */
const treeshake = { moduleSideEffects: [{ test: /node_modules\/matrix-/, sideEffects: false }] };

export default defineConfig({
  base: "./", // works in any folder of a site, and in the shells
  appType: "mpa", // an unknown address answers 404, not the page
  plugins: [
    vue({ features: { optionsAPI: false } }),
    beforePaint,
    devnet(),
    folderPages(["invite", "join"]),
    classicScripts(() => ({
      "before-paint.js": "src/app/beforePaint.ts",
      "service-worker.js": "src/features/transport/worker/serviceWorker.ts",
      ...Object.fromEntries(legacy().map((name) => [`legacy/${name.replace(".ts", ".js")}`, `legacy/${name}`])),
    })),
  ],
  css: { postcss: { plugins: [hoverForMouse] } },
  build: {
    chunkSizeWarningLimit: 2000,
    rolldownOptions: { treeshake },
  },
  worker: { rolldownOptions: { treeshake } },
  // lists all packages at the start: Vite reloads the page for one that it finds later, which would break a running test
  optimizeDeps: { entries: ["src/**/*.{ts,vue}", "!**/*.test.ts"], exclude: ["libheif-js"] },
  resolve: {
    alias: [
      // matrix-js-sdk's own encryption is never used; without this the build has 8 MB more
      { find: /^.*\/rust-crypto\/index\.js$/, replacement: "data:text/javascript," },
      // 130 kB: group calls, sliding sync, file trees and server discovery
      {
        find: /^.*\/(MatrixRTCSessionManager|groupCall\w*|sliding-sync-sdk|MSC3089TreeSpace|autodiscovery)\.js$/,
        replacement: resolve("tools/matrixUnused.js"),
      },
      // 200 kB by which the library tells look-alike member names apart; the messenger does not use its names
      { find: /^unhomoglyph$/, replacement: resolve("tools/unhomoglyph.js") },
    ],
  },
});
