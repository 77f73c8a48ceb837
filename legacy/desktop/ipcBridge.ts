import { desktopIpc, IpcRequests } from "#entities/platform/node/desktop/ipc";

/** Sends requests to the older client's desktop shell. */
export class IpcBridge {
  readonly #requests = new IpcRequests("ipc-bridge");

  /** Returns undefined outside of that shell. Use `Infinity` as the limit for requests that may take long. */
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
