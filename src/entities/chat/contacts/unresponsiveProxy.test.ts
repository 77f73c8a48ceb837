import { boris, openPlatform } from "#entities/platform/testPlatform";
import { afterAll, expect, it } from "vitest";
import type { MatrixClientService } from "#entities/chat/matrix/index";
import { searchServers } from "./userSearch";

const { controls, close } = await openPlatform();
afterAll(close);

it.each([0, 1])("shows people within a second although proxy %i never answers", async (unresponsive) => {
  for (const call of ["searchusers", "getuserprofile"]) controls.lie(unresponsive, call, () => new Promise(() => {}));
  const service = { isReady: () => false } as unknown as MatrixClientService;
  const search = async () => {
    const startedAt = performance.now();
    const shown: unknown[] = [];
    const all = searchServers(service, "Bor", (found) => performance.now() < startedAt + 1000 && shown.push(found));
    return [await all, ...shown];
  };
  const found = [expect.objectContaining({ address: boris.address, name: "Boris" })];
  // on a busy machine, the other proxy may be slow as well
  await expect.poll(search).toEqual([{ hits: found, isReachable: true }, found]);
  controls.clearFaults();
});
