import type { UserStore } from "#entities/platform/profiles/index";

/** Somebody without a profile is known by the start of the address. */
export const authorName = (people: UserStore, address: string): string =>
  people.users.get(address)?.name || address.slice(0, 10);
