/**
 * Tests that are also to run on a real Matrix home server find its address in the environment:
 * `HOMESERVER=http://127.0.0.1:8008 npx vitest run client`. It must be called "localhost", and let anybody register.
 */
export const realHomeserver = process.env.HOMESERVER;
