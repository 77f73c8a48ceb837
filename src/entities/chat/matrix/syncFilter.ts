import type { IFilterDefinition } from "matrix-js-sdk";

/** Names the time until which the account has cleared a room's history. */
export const CLEAR_TYPE = "m.merelin.clear_history";

/** The user's own names for contacts: the first as all versions write them, the second encrypted. */
export const ALIASES_TYPE = "m.merelin.contact_aliases";
export const ENCRYPTED_ALIASES_TYPE = "m.merelin.sealed_aliases";

/** The other person of a one-to-one room, encrypted. */
export const PEER_TYPE = "m.merelin.sealed_peer";

/** The type of the account data that contains the muted rooms. */
export const PUSH_RULES_TYPE = "m.push_rules";

const ACCOUNT_DATA_TYPES = [
  "m.fully_read",
  "m.tag",
  "m.ignored_user_list",
  CLEAR_TYPE,
  PEER_TYPE,
  ALIASES_TYPE,
  ENCRYPTED_ALIASES_TYPE,
];

/** The sync brings these types only; everything else has to be fetched. */
export const SYNC_FILTER: IFilterDefinition = {
  room: {
    timeline: { limit: 4, lazy_load_members: false },
    state: {
      lazy_load_members: false,
      types: [
        "m.room.name",
        "m.room.avatar",
        "m.room.canonical_alias",
        "m.room.encryption",
        "m.room.member",
        "m.room.create",
        "m.room.topic",
        "m.room.history_visibility",
        "m.room.tombstone",
        "m.room.power_levels",
        "m.room.join_rules",
        "m.room.pinned_events",
      ],
    },
    ephemeral: { types: ["m.receipt", "m.typing"] },
    account_data: { types: ACCOUNT_DATA_TYPES },
  },
  presence: { types: [] },
  account_data: { types: [...ACCOUNT_DATA_TYPES, PUSH_RULES_TYPE] },
};
