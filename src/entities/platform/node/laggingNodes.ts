/** A proxy whose node catches up with the chain denies what it can't know yet. Only its own word tells that it does. */
import { withTimeout } from "#shared/lib/async/timeout";
import { asRecords } from "#entities/platform/nodeFields";
import { readNodeInfo } from "./nodeInfo";
import { GRACE_MS } from "./proxyRequest";
import type { Proxies } from "./quorum";

/** Seconds. Blocks come about once a minute. */
const OLD = 10 * 60;

async function isBehind(api: Pick<Proxies, "rpc">, proxy: string, address: string): Promise<boolean> {
  const { time, height } = readNodeInfo(await api.rpc("getnodeinfo", [], { proxy }));
  const [newest] = asRecords(await api.rpc("getmissedinfo", [address, height - 1, 1], { proxy }));
  return time - Number(newest?.time) > OLD;
}

/** Leaves out what such proxies say, unless there is nothing else. The address is the asker's. */
export async function withoutLagging<T extends { proxy: string }>(
  api: Pick<Proxies, "rpc">,
  address: string,
  answers: T[],
): Promise<T[]> {
  const asked = answers.map(({ proxy }) =>
    withTimeout(isBehind(api, proxy, address), GRACE_MS, "newest block").catch(() => false),
  );
  const areBehind = await Promise.all(asked);
  const others = answers.filter((_answer, i) => !areBehind[i]);
  return others.length ? others : answers;
}
