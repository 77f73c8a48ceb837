import type { MatrixClient, MatrixEvent } from "matrix-js-sdk";

export type Content = Record<string, unknown>;

/** The library knows the standard's event types only; ours go through here. */
interface UntypedClient {
  sendStateEvent(roomId: string, type: string, content: object, stateKey: string): Promise<{ event_id: string }>;
  setAccountDataRaw(type: string, content: object): Promise<unknown>;
  setRoomAccountData(roomId: string, type: string, content: object): Promise<unknown>;
  getAccountData(type: string): MatrixEvent | undefined;
}
export const untyped = (client: MatrixClient) => client as unknown as UntypedClient;

export class RunningClient {
  /** Replaced whenever the connection moves to another home server: do not keep it. */
  client: MatrixClient | null = null;
  baseUrl = "";
  /** The last change of what must not be changed twice at once. */
  private readonly turns = new Map<string, Promise<unknown>>();

  protected get running(): MatrixClient {
    if (!this.client) throw new Error("Client not initialized");
    return this.client;
  }

  runExclusive(what: string, work: () => Promise<void>): Promise<void> {
    const turn = (this.turns.get(what) ?? Promise.resolve()).then(work);
    const end = turn.catch(() => {}).finally(() => this.turns.get(what) === end && this.turns.delete(what));
    this.turns.set(what, end);
    return turn;
  }
}
