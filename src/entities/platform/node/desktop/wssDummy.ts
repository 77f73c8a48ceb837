/** Replaces the notification socket for the proxy on this device: the messages go through the desktop shell. */
export class WssDummy {
  readonly ip = "localhost";
  onopen?: (() => void) | null;
  onmessage?: ((data: unknown) => void) | null;
  onclose?: (() => void) | null;
  readonly #system: { wsssend(message: unknown): Promise<unknown> };

  constructor(system: { wsssend(message: unknown): Promise<unknown> }) {
    this.#system = system;
  }

  init(): void {
    this.onopen?.();
  }

  send(message: unknown): void {
    this.#system.wsssend(message).catch((error) => console.warn("[desktop] socket message not sent:", error));
  }

  recieve(data: unknown): void {
    this.onmessage?.(data);
  }

  close(): void {
    this.onmessage = this.onopen = null;
    this.onclose?.();
    this.onclose = null;
  }
}
