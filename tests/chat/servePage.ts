import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build, preview } from "vite";
import type { TestProject } from "vitest/node";

const root = "tests/chat/page";

/** Builds and serves the chat page without screens, which only tests use. */
export default async function start(project: TestProject) {
  const outDir = await mkdtemp(join(tmpdir(), "chat-page-"));
  await build({
    configFile: "vite.config.ts",
    root,
    logLevel: "warn",
    build: { outDir, emptyOutDir: true, minify: false, target: "esnext" },
  });
  const server = await preview({ configFile: false, root, build: { outDir }, preview: { port: 0 } });
  project.provide("chatPage", server.resolvedUrls!.local[0]);
  return async () => {
    await server.close();
    await rm(outDir, { recursive: true });
  };
}

declare module "vitest" {
  interface ProvidedContext {
    chatPage: string;
  }
}
