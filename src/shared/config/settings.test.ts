import { beforeEach, expect, test, vi } from "vitest";

beforeEach(() => vi.resetModules());

test.each([
  ["the built-in home server keeps its mirrors", {}, ["matrix-mirror.kavro.example"]],
  ["another home server doesn't use these mirrors", { matrixHost: "matrix.example.org" }, []],
  [
    "another home server can have its own mirrors",
    { matrixHost: "matrix.example.org", matrixMirrors: ["two.example.org"] },
    ["two.example.org"],
  ],
])("%s", async (_name, given, mirrors) => {
  vi.stubGlobal("settings", given);
  expect((await import("./settings")).settings.matrixMirrors).toEqual(mirrors);
});
