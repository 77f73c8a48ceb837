import { badRequest } from "./errors.ts";
import type { User } from "./store.ts";

/** Selects events by type and sender. */
export interface EventFilter {
  types?: string[];
  not_types?: string[];
  senders?: string[];
  not_senders?: string[];
  limit?: number;
}

export interface SyncFilter {
  account_data?: EventFilter;
  room?: {
    rooms?: string[];
    not_rooms?: string[];
    include_leave?: boolean;
    timeline?: EventFilter;
    state?: EventFilter;
    ephemeral?: EventFilter;
    account_data?: EventFilter;
  };
}

const matches = (list: string[], type: string) =>
  list.some((one) => (one.endsWith("*") ? type.startsWith(one.slice(0, -1)) : one === type));

export function passes(filter: EventFilter | undefined, event: { type: string; sender?: string }): boolean {
  const { types, not_types = [], senders, not_senders = [] } = filter ?? {};
  return (
    (!types || matches(types, event.type)) &&
    !matches(not_types, event.type) &&
    (!senders || senders.includes(event.sender ?? "")) &&
    !not_senders.includes(event.sender ?? "")
  );
}

/** Reads a filter, given as JSON or by the id from `POST /user/…/filter`. */
export function readFilter(given: string | null, user?: User): SyncFilter & EventFilter {
  if (!given) return {};
  const definition = given.startsWith("{") ? given : user?.filters[Number(given)];
  if (!definition) throw badRequest("M_INVALID_PARAM", "No such filter");
  try {
    return JSON.parse(definition);
  } catch {
    throw badRequest("M_NOT_JSON", "Invalid filter JSON");
  }
}
