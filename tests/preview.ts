import { execSync } from "node:child_process";
import { preview } from "vite";
import type { TestProject } from "vitest/node";

/** Builds the page and serves it on a free port, together with a local network. */
export default async function start(project: TestProject) {
  execSync("npx vite build --logLevel warn", { env: { ...process.env, NODE_ENV: "production" }, stdio: "inherit" });
  const server = await preview({ preview: { port: 0 } });
  project.provide("page", server.resolvedUrls!.local[0]);
  return () => server.close();
}

declare module "vitest" {
  interface ProvidedContext {
    page: string;
  }
}
