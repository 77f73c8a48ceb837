import { boris, openPlatform } from "#entities/platform/testPlatform";
import { afterAll, expect, it, vi } from "vitest";
import type { MatrixClientService } from "#entities/chat/matrix/index";
import { searchServers } from "./userSearch";

const { controls, close } = await openPlatform();
afterAll(close);

it.each([0, 1])("people are shown within a second though proxy %i never answers", async (silent) => {
  for (const call of ["searchusers", "getuserprofile"]) controls.lie(silent, call, () => new Promise(() => {}));
  const service = { isReady: () => false } as unknown as MatrixClientService;
  const showFirst = vi.fn();
  const all = searchServers(service, "Bor", showFirst);
  await expect.poll(() => showFirst.mock.calls, { timeout: 1000 }).toHaveLength(1);
  const found = [expect.objectContaining({ address: boris.address, name: "Boris" })];
  expect(showFirst).toHaveBeenCalledWith(found);
  expect(await all).toEqual({ hits: found, isReachable: true });
  controls.calm();
});
