/**
 * A node that still catches up with the chain doesn't know recent transactions. Its newest block is old by its own
 * clock.
 */
import { withTimeout } from "#shared/lib/async/timeout";
import { asRecords } from "#entities/platform/nodeFields";
import { readNodeInfo } from "./nodeInfo";
import { GRACE_MS } from "./proxyRequest";
import type { Proxies } from "./quorum";

/** Seconds. There is about one block a minute. */
const MAX_BLOCK_AGE = 10 * 60;

async function isLagging(api: Pick<Proxies, "rpc">, proxy: string, address: string): Promise<boolean> {
  const { time, height } = readNodeInfo(await api.rpc("getnodeinfo", [], { proxy }));
  const [newest] = asRecords(await api.rpc("getmissedinfo", [address, height - 1, 1], { proxy }));
  return time - Number(newest?.time) > MAX_BLOCK_AGE;
}

/** Drops the answers of lagging nodes, unless all lag. `address` is the account that asks. */
export async function withoutLagging<T extends { proxy: string }>(
  api: Pick<Proxies, "rpc">,
  address: string,
  answers: T[],
): Promise<T[]> {
  const checks = answers.map(({ proxy }) =>
    withTimeout(isLagging(api, proxy, address), GRACE_MS, "newest block").catch(() => false),
  );
  const areLagging = await Promise.all(checks);
  const upToDate = answers.filter((_answer, i) => !areLagging[i]);
  return upToDate.length ? upToDate : answers;
}
