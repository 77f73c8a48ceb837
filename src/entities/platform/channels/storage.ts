/** Stores the followed channels between two starts. The module that opens the account's database sets the storage. */
import { onAccountChange } from "#entities/platform/accountChange";
import type { Channel } from "./types";

export interface StoredChannel extends Channel {
  /** The channel's index in the list. */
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
