/** Messages to the older client's desktop shell, which runs a proxy on this device. */
import { makeid } from "#entities/platform/lib/random";
import { TIMED_OUT } from "../failures";
import { timeoutOf } from "../proxyRequest";

type Listener = (event: unknown, message: any) => void; // the type of a message depends on its channel

interface DesktopIpc {
  send(channel: string, message?: unknown): void;
  on(channel: string, listener: Listener): void;
  off(channel: string, listener: Listener): void;
}

/** Only defined in that shell. The shell of this project has another bridge. */
export const { desktopIpc } = globalThis as { desktopIpc?: DesktopIpc };

interface Reply {
  id: string;
  error?: unknown;
  data?: unknown;
}

/** Requests on one channel. Each reply has the id of its request. */
export class IpcRequests {
  readonly #waiting = new Map<string, (reply: Reply) => void>();

  constructor(private readonly channel: string) {}

  readonly #receive = (_event: unknown, reply: Reply) => this.#waiting.get(reply.id)?.(reply);

  listen = (): void => desktopIpc?.on(this.channel, this.#receive);
  stop = (): void => desktopIpc?.off(this.channel, this.#receive);

  /** Rejects with the reply's error or after the timeout, by default that of a request to a proxy. */
  send(message: object, method?: string, timeoutMs = timeoutOf(undefined, method)): Promise<any> {
    const id = makeid();
    return new Promise((resolve, reject) => {
      if (!desktopIpc) throw new Error("not in the desktop shell");
      const end = ({ error, data }: Omit<Reply, "id">) => {
        clearTimeout(timer);
        this.#waiting.delete(id);
        if (error) reject(error);
        else resolve(data);
      };
      const hasTimeout = timeoutMs !== Infinity;
      const timer = hasTimeout ? setTimeout(end, timeoutMs, { error: { code: TIMED_OUT } }) : undefined;
      this.#waiting.set(id, end);
      desktopIpc.send(this.channel, { id, ...message });
    });
  }
}
