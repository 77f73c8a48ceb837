/**
 * Sends the service worker's requests to the desktop shell, which fetches them through Tor, and receives the responses.
 * The page forwards the messages. A response arrives in parts: status and headers ("InitialData"), the body ("Data", "End"),
 * or an "Error" at any time.
 */
import { openChannel } from "./broadcaster";

/** Status and headers of a response. */
interface Head {
  status: number;
  statusText?: string;
  headers?: Record<string, string>;
}

/** Messages from the page, with the id of the request. */
type ResponseMessage =
  | { name: "InitialData"; id: string; data: Head }
  | { name: "Data"; id: string; data: ArrayBuffer | ArrayLike<number> }
  | { name: "End"; id: string }
  | { name: "Error"; id: string; data: unknown };

/** Status codes of responses without a body. */
export const NullBytesStatuses = [101, 103, 204, 205, 304];

/** The web view aborts requests that a service worker has not answered after the same time. */
const HEAD_TIMEOUT_MS = 300_000;

export class FetchReceiver {
  private readonly channel: ReturnType<typeof openChannel>;
  /** Running requests by id. */
  private readonly running = new Map<string, (answer: ResponseMessage) => void>();

  constructor(
    name: string,
    private readonly headTimeoutMs: number,
  ) {
    this.channel = openChannel(name);
    this.channel.onmessage = ({ data: answer }: MessageEvent<ResponseMessage>) => this.running.get(answer.id)?.(answer);
  }

  /** Returns a function that works like `fetch`. */
  static init(channel: string, headTimeoutMs = HEAD_TIMEOUT_MS) {
    const receiver = new FetchReceiver(channel, headTimeoutMs);
    return (input: Request | string, init?: RequestInit): Promise<Response> =>
      receiver.fetch(input instanceof Request && !init ? input : new Request(input, init));
  }

  private fetch(request: Request): Promise<Response> {
    const id = this.generateId();
    let body: ReadableStreamDefaultController<Uint8Array> | undefined;
    const end = () => this.running.delete(id);
    const abort = () => {
      if (end()) this.send("Abort", id);
    };
    const stream = () =>
      new ReadableStream<Uint8Array>({ start: (controller) => void (body = controller), cancel: abort });

    return new Promise((resolve, reject) => {
      request.signal.throwIfAborted();
      const limit = setTimeout(() => {
        abort();
        reject(new TypeError(`No answer from the shell: ${request.url}`));
      }, this.headTimeoutMs);

      const begin = (head: Head) => {
        const isEmpty = NullBytesStatuses.includes(head.status);
        if (isEmpty) end();
        try {
          const response = new Response(isEmpty ? null : stream(), head);
          resolve(Object.defineProperty(response, "url", { value: request.url }));
        } catch (error) {
          abort(); // an invalid status
          reject(error);
        }
      };
      const fail = (error: unknown) => {
        end();
        reject(error);
        body?.error(error);
      };

      this.running.set(id, (answer) => {
        if (answer.name === "Data") return body?.enqueue(new Uint8Array(answer.data));
        clearTimeout(limit);
        if (answer.name === "InitialData") return begin(answer.data);
        if (answer.name === "Error") return fail(answer.data);
        end();
        body?.close();
      });

      request.signal.addEventListener("abort", () => {
        clearTimeout(limit);
        abort();
        fail(request.signal.reason);
      });

      serialize(request)
        .then((data) => {
          if (this.running.has(id)) this.send("Request", id, data); // not if it was aborted meanwhile
        })
        .catch((error: unknown) => {
          clearTimeout(limit);
          fail(error);
        });
    });
  }

  private send(name: string, id: string, data?: unknown): void {
    this.channel.postMessage({ name, id, ...(data !== undefined && { data }) });
  }

  private generateId(): string {
    return (1 + Math.random()).toString(36).slice(2);
  }
}

/** Copies all plain properties of the request, since shells may read any of them. */
async function serialize(request: Request): Promise<Record<string, unknown>> {
  const plain: Record<string, unknown> = {};
  for (const name in request) {
    const value = request[name as keyof Request];
    if (typeof value !== "function" && typeof value !== "object") plain[name] = value;
  }
  const body = await request.arrayBuffer();
  return { ...plain, headers: Object.fromEntries(request.headers), ...(body.byteLength > 0 && { body }) };
}
