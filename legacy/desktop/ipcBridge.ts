import { desktopIpc, IpcRequests } from "#entities/platform/node/desktop/ipc";

/** Asks the older client's desktop shell about itself. */
export class IpcBridge {
  readonly #requests = new IpcRequests("ipc-bridge");

  /** Gives nothing outside of that shell. What may take its time has no limit but `Infinity`. */
  request(action: string, data: object = {}, limitMs?: number): Promise<any> | undefined {
    return desktopIpc && this.#requests.send({ action, data }, undefined, limitMs);
  }

  listen(): this {
    this.#requests.listen();
    return this;
  }

  stop(): void {
    this.#requests.stop();
  }
}
