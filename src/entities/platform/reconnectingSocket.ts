export interface SocketHandlers {
  onOpen(): void;
  onMessage(text: string): void;
  onClose(): void;
  onError(error: unknown): void;
}

const MIN_BACKOFF_MS = 2000;
const MAX_BACKOFF_MS = 30_000;
const JITTER_RATIO = 0.5;

/** A WebSocket that reconnects after failures, with exponential backoff. */
export class ReconnectingSocket {
  private socket: WebSocket | null = null;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;
  private attempt = 0;
  private closed = false;
  private connecting = false;

  constructor(
    private readonly getUrl: () => Promise<string | undefined>,
    private readonly handlers: SocketHandlers,
  ) {}

  start(): void {
    if (!this.closed && !this.connecting && !this.isOpen()) void this.connect();
  }

  isOpen(): boolean {
    return this.socket?.readyState === WebSocket.OPEN;
  }

  isClosed(): boolean {
    return this.closed;
  }

  /** False when the message could not be sent. */
  send(data: unknown): boolean {
    if (!this.isOpen()) return false;
    try {
      this.socket!.send(typeof data === "string" ? data : JSON.stringify(data));
      return true;
    } catch (error) {
      this.handlers.onError(error);
      return false;
    }
  }

  close(): void {
    if (this.closed) return;
    this.closed = true;
    clearTimeout(this.retryTimer);
    this.socket?.close();
    this.socket = null;
  }

  private async connect(): Promise<void> {
    this.connecting = true;
    try {
      const url = await this.getUrl();
      if (this.closed) return;
      if (url) this.attach(new WebSocket(url));
      else this.retryLater();
    } catch (error) {
      if (this.closed) return;
      this.handlers.onError(error);
      this.retryLater();
    } finally {
      this.connecting = false;
    }
  }

  private attach(socket: WebSocket): void {
    this.socket = socket;
    socket.binaryType = "arraybuffer";
    socket.onopen = () => {
      if (this.closed) return;
      this.attempt = 0;
      this.handlers.onOpen();
    };
    socket.onmessage = ({ data }: MessageEvent<unknown>) => {
      const text = data instanceof ArrayBuffer ? new TextDecoder().decode(data) : data;
      if (!this.closed && typeof text === "string" && text) this.handlers.onMessage(text);
    };
    socket.onerror = (error) => {
      if (!this.closed) this.handlers.onError(error);
    };
    socket.onclose = () => {
      if (this.closed) return;
      if (this.socket === socket) this.socket = null;
      this.handlers.onClose();
      this.retryLater();
    };
  }

  private retryLater(): void {
    const base = Math.min(MIN_BACKOFF_MS * 2 ** this.attempt, MAX_BACKOFF_MS);
    this.attempt++;
    clearTimeout(this.retryTimer);
    this.retryTimer = setTimeout(() => this.start(), Math.round(base * (1 + JITTER_RATIO * Math.random())));
  }
}
