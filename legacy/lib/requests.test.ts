import { afterEach, expect, test, vi } from "vitest";
import { checkConnection, connectionSpeed, fetchLocal, fetchLocalAppCopy, simpleRequest } from "./requests";

afterEach(() => void vi.unstubAllGlobals());

test.each<[object | undefined, number | false]>([
  [undefined, false],
  [{ downlinkMax: Infinity }, false],
  [{ downlinkMax: 0 }, false],
  [{ downlinkMax: 42, type: "3g" }, 42],
  [{ bandwidth: 1.5 }, 12],
  [{ type: "3g" }, 8.95],
  [{ type: "none" }, 0],
  [{ type: "wimax" }, false],
])("the connection %j has the speed %s", (connection, speed) => {
  vi.stubGlobal("navigator", { connection });
  expect(connectionSpeed()).toBe(speed);
});

test("connection types of the phone shell are renamed for pages", () => {
  expect(checkConnection()).toBeUndefined();
  vi.stubGlobal("window", globalThis);
  vi.stubGlobal("navigator", {});
  expect(checkConnection()).toBe("");
  vi.stubGlobal("navigator", { webkitConnection: { type: "cellular" } });
  expect(checkConnection()).toBe("cellular");
  vi.stubGlobal("cordova", {});
  expect(checkConnection()).toBe("CELL");
});

test("a file is returned with its type, whatever the status", async () => {
  const headers = { "content-type": "text/html; charset=UTF-8" };
  vi.stubGlobal("fetch", async () => new Response("page", { status: 404, headers }));
  expect(await simpleRequest("a")).toBe("page");
  const files = [await fetchLocal("a"), await fetchLocalAppCopy("a")];
  expect(files.map(({ data }) => data.type)).toEqual(["text/html; charset=utf-8", "text/html;"]);
  vi.stubGlobal("fetch", async () => Promise.reject(new TypeError("offline")));
  await expect(fetchLocal("a")).rejects.toThrow("Local request failed");
});
