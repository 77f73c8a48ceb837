import { callNodeWithFailover, unwrapRpcResult } from "./nodeFailover";

export interface ProfileFeedOptions {
  height?: number | string;
  startTxid?: string;
  count?: number;
}

const errorOf = (answer: unknown) => (answer as { error?: unknown } | null)?.error;

/** A page of the channels that an address follows, or nothing when no node answers. */
export async function fetchSubscribedChannels(address: string, height: number, page: number, pageSize: number) {
  let answer: unknown;
  try {
    const parameters = [address, height, page, pageSize];
    answer = await callNodeWithFailover({ method: "getsubscribeschannels", parameters });
  } catch (error) {
    console.warn("[appInit] getSubscribesChannels error (all nodes failed):", error);
    return undefined;
  }
  if (errorOf(answer)) {
    console.warn("[appInit] getSubscribesChannels RPC error:", errorOf(answer));
    return undefined;
  }
  const result = unwrapRpcResult(answer) as { height?: number; channels?: unknown[] };
  return { height: result.height ?? 0, channels: result.channels ?? [] };
}

/** A page of an address's posts, newest first. */
export async function fetchProfileFeed(address: string, options: ProfileFeedOptions): Promise<unknown[]> {
  const { height, startTxid = "", count = 10 } = options;
  let answer: unknown;
  try {
    const parameters = [Number(height) || 0, startTxid, count, "", [], [], [], [], [], "", address];
    answer = await callNodeWithFailover({ method: "getprofilefeed", parameters });
  } catch (error) {
    console.warn("[appInit] getProfileFeed error (all nodes failed):", error);
    return [];
  }
  if (errorOf(answer)) {
    console.warn("[appInit] getProfileFeed RPC error:", errorOf(answer));
    return [];
  }
  const result = unwrapRpcResult(answer);
  return Array.isArray(result) ? result : ((result as { contents?: unknown[] } | null)?.contents ?? []);
}
