import type { MatrixClient, MatrixEvent } from "matrix-js-sdk";

export type Content = Record<string, unknown>;

/** The library's types know the event types of the standard only. These methods take any. */
interface UntypedClient {
  sendStateEvent(roomId: string, type: string, content: object, stateKey: string): Promise<{ event_id: string }>;
  setRoomAccountData(roomId: string, type: string, content: object): Promise<unknown>;
  getAccountData(type: string): MatrixEvent | undefined;
}
export const untyped = (client: MatrixClient) => client as unknown as UntypedClient;
