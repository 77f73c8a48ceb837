/** What an account follows and writes. Where the first proxy has nothing, another may. */
import type { Api } from "./legacy";
import { findAny } from "./node/askAny";
import { asRecord, type NodeRecord } from "./nodeFields";

export interface ProfileFeedOptions {
  height?: number | string;
  startTxid?: string;
  count?: number;
}

/** Entries without an id count too: a full page has another one behind it. */
function readList(list: unknown, count: number, idField: string): NodeRecord[] | undefined {
  const entries = Array.isArray(list) ? list.map(asRecord) : [];
  return entries.some((entry) => entry[idField]) ? entries.slice(0, count) : undefined;
}

/** A page of the channels that an address follows. Throws when no node can tell, as the next call does. */
export async function fetchSubscribedChannels(
  api: Api,
  address: string,
  height: number,
  page: number,
  pageSize: number,
): Promise<{ height: number; channels: NodeRecord[] }> {
  const found = await findAny(api, "getsubscribeschannels", [address, height, page, pageSize], (answer) => {
    const channels = readList(asRecord(answer).channels, pageSize, "address");
    return channels && { height: Number(answer.height) || 0, channels };
  });
  return found ?? { height: 0, channels: [] };
}

/** A page of an address's posts, newest first. */
export async function fetchProfileFeed(api: Api, address: string, options: ProfileFeedOptions): Promise<NodeRecord[]> {
  const { height, startTxid = "", count = 10 } = options;
  const parameters = [Number(height) || 0, startTxid, count, "", [], [], [], [], [], "", address];
  const read = (answer: unknown) => readList(Array.isArray(answer) ? answer : asRecord(answer).contents, count, "txid");
  return (await findAny(api, "getprofilefeed", parameters, read)) ?? [];
}
