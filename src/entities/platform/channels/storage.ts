/** Where the followed channels lie between two starts. Whoever opens the account's database hands it in. */
import { onAccountChange } from "#entities/platform/accountChange";
import type { Channel } from "./types";

export interface StoredChannel extends Channel {
  /** Its place in the list, from 0. */
  syncOrder: number;
  /** When it was written, in ms. */
  updatedAt: number;
}

export interface ChannelStorage {
  /** In the order of the list. */
  getAll(): Promise<StoredChannel[]>;
  replaceAll(channels: StoredChannel[]): Promise<void>;
}

let storage: ChannelStorage | null = null;

export const setChannelStorage = (opened: ChannelStorage | null): void => void (storage = opened);
onAccountChange(() => setChannelStorage(null));

export const readStoredChannels = async (): Promise<Channel[] | undefined> => storage?.getAll();

export async function storeChannels(channels: Channel[]): Promise<void> {
  const updatedAt = Date.now();
  await storage?.replaceAll(channels.map((channel, syncOrder) => ({ ...channel, syncOrder, updatedAt })));
}
