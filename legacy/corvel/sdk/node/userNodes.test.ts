import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { alice, openHost } from "../../testHost";
import { UserNodes } from "./userNodes";

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  host = await openHost();
  host.signIn(alice);
});
afterEach(async () => {
  await host.end();
  vi.restoreAllMocks();
});

test("nodes that two tabs add are both kept, and a full storage is reported", () => {
  const [first, second] = [1, 2].map(() => new UserNodes(host.app.platform));
  const done = vi.fn();
  first.createlocally({ host: "a" }, done);
  second.createlocally({ host: "b" }, done);
  first.createlocally({ host: "b" }, done);
  const full = vi.spyOn(localStorage, "setItem").mockImplementation(() => {
    throw new Error("full");
  });
  first.createlocally({ host: "c" }, done);
  first.revokelocally({ host: "a" }, done);
  expect(done.mock.calls.map(([error]) => error)).toEqual([null, null, "e13292", "e13293 /storage", "e13293 /storage"]);
  full.mockRestore();
  first.updatelocally({ host: "b", port: 5 }, done);
  second.load();
  expect(second.userlist).toMatchObject([{ host: "b", port: 5, addedby: alice.address }, { host: "a" }]);
});
