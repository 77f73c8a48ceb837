import { asRecord, type NodeRecord } from "./nodeFields";
import { callNodeWithFailover, unwrapRpcResult } from "./nodeFailover";

export interface ProfileFeedOptions {
  height?: number | string;
  startTxid?: string;
  count?: number;
}

async function ask(method: string, parameters: unknown[]): Promise<unknown> {
  const answer = await callNodeWithFailover({ method, parameters });
  const { error } = asRecord(answer);
  if (error) throw new Error(`${method}: ${JSON.stringify(error)}`);
  return unwrapRpcResult(answer);
}

/** A page of the channels that an address follows. Throws when no node can tell, as the next call does. */
export async function fetchSubscribedChannels(
  address: string,
  height: number,
  page: number,
  pageSize: number,
): Promise<{ height: number; channels: NodeRecord[] }> {
  const { height: at, channels } = asRecord(await ask("getsubscribeschannels", [address, height, page, pageSize]));
  return {
    height: Number(at) || 0,
    channels: Array.isArray(channels) ? channels.slice(0, pageSize).map(asRecord) : [],
  };
}

/** A page of an address's posts, newest first. */
export async function fetchProfileFeed(address: string, options: ProfileFeedOptions): Promise<NodeRecord[]> {
  const { height, startTxid = "", count = 10 } = options;
  const parameters = [Number(height) || 0, startTxid, count, "", [], [], [], [], [], "", address];
  const result = await ask("getprofilefeed", parameters);
  const posts = Array.isArray(result) ? result : asRecord(result).contents;
  return Array.isArray(posts) ? posts.slice(0, count).map(asRecord) : [];
}
