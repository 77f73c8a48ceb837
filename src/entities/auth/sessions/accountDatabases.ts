import { hexEncodeName } from "#entities/platform/hexName";

/** Names of the databases with an account's data. All are deleted with the account. */
export const accountDatabases = (address: string): string[] => [
  `merelin-chat-${address}`,
  `merelin-chat-begun-${address}`,
  `messages:${address}`,
  `events:${address}`,
  `matrix-js-sdk:v7:${hexEncodeName(address).toLowerCase()}`,
  "merelin-chat-cache",
];
