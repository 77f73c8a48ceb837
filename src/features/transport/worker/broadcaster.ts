/**
 * Sends named messages to all other windows and workers over a broadcast channel. A request "NAME" with an id is answered by
 * a message "NAME_result[ID]".
 */
type Listener = (data: never) => void;

interface Message {
  name: string;
  data?: unknown;
}

const RESPONSE_TIMEOUT_MS = 2000;

const resultName = (name: string, id: string) => `${name}_result[${id}]`;

/** Replacement for hosts without broadcast channels, which does nothing. */
export class StubBroadcastChannel {
  onmessage: ((event: MessageEvent<Message>) => void) | null = null;

  constructor(readonly name: string) {
    console.warn(`BroadcastChannel is not supported on this platform. Channel: "${name}"`);
  }

  postMessage(_message: Message): void {
    console.warn(`BroadcastChannel.postMessage() called on unsupported platform. Channel: "${this.name}"`);
  }

  close(): void {}
}

export const openChannel = (name: string) => new (globalThis.BroadcastChannel ?? StubBroadcastChannel)(name);

export class Broadcaster {
  private readonly channel: BroadcastChannel | StubBroadcastChannel;
  private readonly listeners = new Map<string, Map<number, Listener>>();
  private readonly nextIds = new Map<string, number>();
  /** Pending requests by the name of their response. */
  private readonly waiting = new Map<string, (answer: unknown) => void>();

  constructor(name: string) {
    this.channel = openChannel(name);
    this.channel.onmessage = ({ data: message }: MessageEvent<Message>) => {
      this.waiting.get(message.name)?.(message.data);
      const listeners = this.listeners.get(message.name);
      if (!listeners) return;
      const present = [...listeners]; // without those that are added by a listener
      for (const [id, listener] of present) if (listeners.has(id)) (listener as (data: unknown) => void)(message.data);
    };
  }

  /** Returns the listener's id, for `remove`. */
  on<T>(name: string, listener: (data: T) => void): number {
    const id = this.nextIds.get(name) ?? 0;
    this.nextIds.set(name, id + 1);
    const listeners = this.listeners.get(name) ?? new Map<number, Listener>();
    this.listeners.set(name, listeners.set(id, listener));
    return id;
  }

  once<T>(name: string, listener: (data: T) => void): number {
    const id = this.on<T>(name, (data) => {
      this.remove(name, id);
      listener(data);
    });
    return id;
  }

  remove(name: string, id: number): void {
    this.listeners.get(name)?.delete(id);
  }

  removeAllNamed(name: string): void {
    this.listeners.get(name)?.clear();
  }

  removeAllListeners(): void {
    for (const listeners of this.listeners.values()) listeners.clear();
  }

  send(name: string, data?: unknown): void {
    this.channel.postMessage({ name, data });
  }

  /** Answers all requests with this name. After an error the response is empty, so that the sender doesn't wait. */
  handle<T>(name: string, answer: (data: T) => unknown): number {
    return this.on(name, this.answerer(name, answer));
  }

  handleOnce<T>(name: string, answer: (data: T) => unknown): number {
    return this.once(name, this.answerer(name, answer));
  }

  private answerer<T>(name: string, answer: (data: T) => unknown) {
    return async ({ id, data }: { id: string; data: T }) => {
      let result: unknown;
      try {
        result = await answer(data);
      } catch (error) {
        console.warn(`[Transport] "${name}" was not answered:`, error);
      }
      this.send(resultName(name, id), result);
    };
  }

  /** Resolves to the first response, or to undefined after a timeout. */
  invoke<T>(name: string, data?: unknown): Promise<T | undefined> {
    return new Promise((resolve) => {
      const id = this.generateId();
      const result = resultName(name, id);
      const end = (answer?: unknown) => {
        clearTimeout(timer);
        this.waiting.delete(result);
        resolve(answer as T | undefined);
      };
      const timer = setTimeout(end, RESPONSE_TIMEOUT_MS);
      this.waiting.set(result, end);
      this.send(name, { id, data });
    });
  }

  generateId(): string {
    return (1 + Math.random()).toString(36).slice(2);
  }

  close(): void {
    this.channel.close();
  }
}
