import { resolve } from "node:path";
import { build, normalizePath, type Plugin, type Rolldown } from "vite";

/**
 * Modules that must exist once per page, and the script that publishes the exports of each on the window. Other scripts that
 * import such a module use the published exports. If they import another file of its folder, they bundle a copy of that file.
 */
const PUBLISHED = {
  "src/entities/platform/chain/index.ts": "legacy/btc17.ts",
  "src/entities/platform/records/index.ts": "legacy/kit.ts",
  "src/entities/platform/node/index.ts": "legacy/api.ts",
  "legacy/lib/index.ts": "legacy/functionsfirst.ts",
  "legacy/display/index.ts": "legacy/kit.ts",
  "legacy/toolkit/index.ts": "legacy/functions.ts",
};

/** The compiler's id of a module, with slashes on Windows, too. */
const moduleId = (file: string) => normalizePath(resolve(file));

/** The only module that is imported for its side effects. */
const POLYFILLS = moduleId("src/shared/lib/loading/polyfills.ts");

/** Serves and emits classic scripts, listed as `{ "legacy/kit.js": "legacy/kit.ts" }`. */
export function classicScripts(list: () => Record<string, string>): Plugin {
  const sources = new Set<string>();

  async function compile(fileName: string, input: string, sourcemap: boolean | "inline") {
    const output = { format: "iife", entryFileNames: fileName, globals: () => "globalThis" } as const;
    const external = Object.entries(PUBLISHED).flatMap(([module, by]) => (by === input ? [] : moduleId(module)));
    const result = await build({
      configFile: false,
      logLevel: "warn",
      publicDir: false,
      build: {
        write: false,
        sourcemap,
        modulePreload: false,
        // else every script would carry the packages that a folder's index names, used or not
        rolldownOptions: { input, output, external, treeshake: { moduleSideEffects: [POLYFILLS] } },
      },
    });
    const files = (result as Rolldown.RolldownOutput).output;
    for (const id of files[0].moduleIds) sources.add(id);
    return files.map((file) => ({ fileName: file.fileName, source: file.type === "chunk" ? file.code : file.source }));
  }

  return {
    name: "classic-scripts",
    configureServer(server) {
      server.middlewares.use((req, res, next) => {
        const name = req.url!.slice(1).split("?")[0];
        const input = list()[name];
        if (!input) return next();
        const send = ([script]: { source: string | Uint8Array }[]) =>
          void res.setHeader("content-type", "text/javascript").end(script.source);
        compile(name, input, "inline").then(send, next);
      });
    },
    hotUpdate({ file }) {
      if (sources.has(file)) this.environment.hot.send({ type: "full-reload" });
    },
    async generateBundle() {
      const files = await Promise.all(Object.entries(list()).map(([name, input]) => compile(name, input, true)));
      for (const file of files.flat()) this.emitFile({ type: "asset", ...file });
    },
  };
}
