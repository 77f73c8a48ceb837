// Installs what is missing; does nothing when all is there. With "browser" it also sees to a browser for the tests.
import { execSync } from "node:child_process";
import { existsSync, readFileSync, statSync } from "node:fs";
import { browserPath } from "./browser.js";

const run = (command) => execSync(command, { stdio: "inherit" });
const time = (file) => (existsSync(file) ? statSync(file).mtimeMs : 0);

if (time("package-lock.json") > time("node_modules/.package-lock.json")) run("npm ci --loglevel=error");

if (process.argv[2] === "browser" && !browserPath) {
  const debianRoot = process.getuid?.() === 0 && readFileSync("/etc/os-release", "utf8").includes("\nID=debian");
  run(
    debianRoot
      ? "apt-get update && apt-get install -y chromium-headless-shell"
      : "npx playwright install --only-shell chromium",
  );
}
