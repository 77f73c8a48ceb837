/**
 * The address of a real Matrix home server, on which some tests run as well:
 * `HOMESERVER=http://127.0.0.1:8008 npx vitest run client`. Its server name must be "localhost", and registration open.
 */
export const realHomeserver = process.env.HOMESERVER;
