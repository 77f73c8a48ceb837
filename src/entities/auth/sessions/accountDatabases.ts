import { hexEncodeName } from "#entities/platform/hexName";

/** Names of the databases that hold what an account has received, in clear or not. */
export const accountDatabases = (address: string): string[] => [
  `merelin-chat-${address}`,
  `merelin-chat-begun-${address}`,
  `messages:${address}`,
  `events:${address}`,
  `matrix-js-sdk:v7:${hexEncodeName(address).toLowerCase()}`,
  "merelin-chat-cache",
];
