import { withTimeout } from "../../../shared/lib/timeout.ts";
import type { Api } from "./api.ts";

export type Proxies = Pick<Api, "rpc" | "rpcwide"> & { get: Pick<Api["get"], "proxies"> };

/** So long the others are left alone. */
const PATIENCE_MS = 3000;

/**
 * What the proxy says that is asked first, or another where that one is late or says nothing good. For questions of which one good
 * answer is enough. `read` throws for others.
 */
export async function askAny<T>(
  api: Proxies,
  method: string,
  parameters: unknown[],
  read: (answer: any) => T = (answer) => answer,
): Promise<T> {
  const first = api.rpc(method, parameters).then(read);
  const isGood = await withTimeout(first, PATIENCE_MS, method).then(
    () => true,
    () => false,
  );
  if (isGood || api.get.proxies().length < 2) return first;
  const others = new Promise<T>((resolve, reject) => {
    const changedata = (answer: unknown) => resolve(read(answer));
    api.rpcwide(method, parameters, { changedata }).then(reject, reject);
  });
  return Promise.any([first, others]).catch(() => first);
}
