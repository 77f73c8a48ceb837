import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";

const tool = fileURLToPath(new URL("../../../../shared/tools/homeserver", import.meta.url));
const run = promisify(execFile);

/**
 * Brings up a real home server, where this machine has the tool for it. The first time takes a minute. The server stays
 * up, since other runs may be using it; `homeserver stop` ends it.
 */
export async function startRealHomeserver(): Promise<{ url: string } | { missing: string }> {
  if (!existsSync(tool)) return { missing: `there is no ${tool}` };
  if (process.getuid?.() !== 0) return { missing: `${tool} needs root` };
  try {
    await run(tool, ["install"]);
    const { stdout } = await run("flock", ["-o", tool, tool, "start"]); // test files start it side by side
    return { url: /http:\S+/.exec(stdout)![0] };
  } catch (error) {
    return { missing: `it did not start: ${error}` };
  }
}
