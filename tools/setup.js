// Installs missing packages and, with the argument "browser", a browser for the tests.
import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { browserPath } from "./browser.js";

function end(message, status = 1) {
  console.error(message);
  process.exit(status);
}

/** Runs a command, and shows its output only if it fails. Waits while another process holds the package manager's lock. */
function install(what, command) {
  console.log(`Installing ${what}…`);
  for (;;) {
    const { status, stdout, stderr } = spawnSync(command, { shell: true, encoding: "utf8", maxBuffer: Infinity });
    if (status === 0) return;
    if (!stderr.includes("Could not get lock")) end(stdout + stderr, status ?? 1);
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 3000);
  }
}

const [major, minor] = process.versions.node.split(".").map(Number);
// with versions in between, npm silently skips a part of the compiler
if (major <= 22 && !(minor >= { 20: 19, 22: 12 }[major]))
  end(`This is Node ${process.versions.node}. Kavro Chat needs 22.12 or newer, or 20.19.`);

/** Compares the packages' hashes, not file times: a new checkout may share the packages of another one. */
function hasPackages() {
  if (!existsSync("node_modules/.package-lock.json")) return false;
  const [wanted, present] = ["package-lock.json", "node_modules/.package-lock.json"].map(
    (file) => JSON.parse(readFileSync(file, "utf8")).packages,
  );
  return Object.entries(wanted).every(
    ([name, { integrity, optional }]) =>
      !name || present[name]?.integrity === integrity || (optional && !present[name]),
  );
}
if (!hasPackages()) install("packages", "npm ci --loglevel=error");

if (process.argv[2] === "browser" && !browserPath) {
  const debianRoot = process.getuid?.() === 0 && readFileSync("/etc/os-release", "utf8").includes("\nID=debian");
  install(
    "a browser for the tests",
    debianRoot
      ? "apt-get update && apt-get install -y --no-install-recommends chromium-headless-shell"
      : "npx playwright install --only-shell chromium",
  );
}
