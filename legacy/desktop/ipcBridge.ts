import { desktopIpc, IpcRequests } from "../../src/entities/platform/node/desktop/ipc.ts";

/** Asks the older client's desktop shell about itself. */
export class IpcBridge {
  readonly #requests = new IpcRequests("ipc-bridge");

  /** Gives nothing outside of that shell. */
  request(action: string, data: object = {}): Promise<any> | undefined {
    return desktopIpc && this.#requests.send({ action, data });
  }

  listen(): this {
    this.#requests.listen();
    return this;
  }

  stop(): void {
    this.#requests.stop();
  }
}
