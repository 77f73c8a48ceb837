/** The outbox: what has to be done at the home server, kept in the chat database until it is done. */
export type { GetRoomCrypto, RoomCrypto } from "./roomCrypto";
export { SyncEngine } from "./syncEngine";
