/** Messages to the older client's desktop shell, which runs a proxy of its own beside the page. */
import { makeid } from "#entities/platform/lib/random";
import { TIMED_OUT } from "../failures";
import { timeoutOf } from "../proxyRequest";

type Listener = (event: unknown, message: any) => void; // each channel has messages of its own

interface DesktopIpc {
  send(channel: string, message?: unknown): void;
  on(channel: string, listener: Listener): void;
  off(channel: string, listener: Listener): void;
}

/** There in that shell only. Ours reaches the page by another bridge. */
export const { desktopIpc } = globalThis as { desktopIpc?: DesktopIpc };

interface Reply {
  id: string;
  error?: unknown;
  data?: unknown;
}

/** Requests on one channel. Others may use it too: replies are told apart by id. */
export class IpcRequests {
  readonly #waiting = new Map<string, (reply: Reply) => void>();

  constructor(private readonly channel: string) {}

  readonly #receive = (_event: unknown, reply: Reply) => this.#waiting.get(reply.id)?.(reply);

  listen = (): void => desktopIpc?.on(this.channel, this.#receive);
  stop = (): void => desktopIpc?.off(this.channel, this.#receive);

  /** Fails with the reply's error, and when none comes in time: unless told otherwise, in that of a request to a proxy. */
  send(message: object, method?: string, limitMs = timeoutOf(undefined, method)): Promise<any> {
    const id = makeid();
    return new Promise((resolve, reject) => {
      if (!desktopIpc) throw new Error("not in the desktop shell");
      const end = ({ error, data }: Omit<Reply, "id">) => {
        clearTimeout(timer);
        this.#waiting.delete(id);
        if (error) reject(error);
        else resolve(data);
      };
      const isPatient = limitMs === Infinity;
      const timer = isPatient ? undefined : setTimeout(end, limitMs, { error: { code: TIMED_OUT } });
      this.#waiting.set(id, end);
      desktopIpc.send(this.channel, { id, ...message });
    });
  }
}
