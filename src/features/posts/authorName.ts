import { useChannelStore } from "#entities/platform/channels/index";
import type { UserStore } from "#entities/platform/profiles/index";

/** The name from the profile or, until that is loaded, from the list of channels. Otherwise the start of the address. */
export function authorName(people: UserStore, address: string): string {
  const isAuthor = (channel: { address: string }) => channel.address === address;
  return people.users.get(address)?.name || useChannelStore().channels.find(isAuthor)?.name || address.slice(0, 10);
}
