/**
 * The desktop shell fetches through Tor what the service worker hands it: the request goes as a message to the page, and the
 * answer comes back in pieces, first its head ("InitialData"), then its body ("Data", "End"), or an "Error" at any point.
 */
import { openChannel } from "./broadcaster";

/** The head of an answer, as the shell gives it. */
interface Head {
  status: number;
  statusText?: string;
  headers?: Record<string, string>;
}

/** What the page posts; `id` is the request's. */
type Answer =
  | { name: "InitialData"; id: string; data: Head }
  | { name: "Data"; id: string; data: ArrayBuffer | ArrayLike<number> }
  | { name: "End"; id: string }
  | { name: "Error"; id: string; data: unknown };

/** Such answers have no body. */
export const NullBytesStatuses = [101, 103, 204, 205, 304];

/** The web view gives up on a worker then, too. */
const HEAD_LIMIT_MS = 300_000;

export class FetchReceiver {
  private readonly channel: ReturnType<typeof openChannel>;
  /** Requests on their way, by their id. */
  private readonly running = new Map<string, (answer: Answer) => void>();

  constructor(
    name: string,
    private readonly headLimitMs: number,
  ) {
    this.channel = openChannel(name);
    this.channel.onmessage = ({ data: answer }: MessageEvent<Answer>) => this.running.get(answer.id)?.(answer);
  }

  /** A function that fetches as the web view's own does. */
  static init(channel: string, headLimitMs = HEAD_LIMIT_MS) {
    const receiver = new FetchReceiver(channel, headLimitMs);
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
      const limit = setTimeout(() => {
        abort();
        reject(new TypeError(`No answer from the shell: ${request.url}`));
      }, this.headLimitMs);

      const begin = (head: Head) => {
        const isEmpty = NullBytesStatuses.includes(head.status);
        if (isEmpty) end();
        try {
          const response = new Response(isEmpty ? null : stream(), head);
          resolve(Object.defineProperty(response, "url", { value: request.url }));
        } catch (error) {
          abort(); // a status that no response can have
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
        .then((data) => this.send("Request", id, data))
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

/** Every plain property of the request, for a shell that may look at any of them. */
async function serialize(request: Request): Promise<Record<string, unknown>> {
  const plain: Record<string, unknown> = {};
  for (const name in request) {
    const value = request[name as keyof Request];
    if (typeof value !== "function" && typeof value !== "object") plain[name] = value;
  }
  const body = await request.arrayBuffer();
  return { ...plain, headers: Object.fromEntries(request.headers), ...(body.byteLength > 0 && { body }) };
}
