import { hexEncodeName } from "#entities/platform/hexName";

/** Names of the databases with an account's data, also of those from earlier versions. All are deleted with the account. */
export const accountDatabases = (address: string): string[] => [
  `merelin-chat-${address}`,
  `merelin-chat-begun-${address}`, // the write-ahead log
  `messages:${address}`, // of earlier versions
  `events:${address}`, // decrypted texts
  `matrix-js-sdk:v7:${hexEncodeName(address).toLowerCase()}`,
  "merelin-chat-cache", // of earlier versions
];
