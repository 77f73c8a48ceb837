export interface ReceivedCall {
  node: string;
  /** Node method or path of the proxy. */
  call: string;
  body: Record<string, any>;
}

const MAX_ENTRIES = 1000;

/** Logs the calls that the proxies received, and warnings about them. */
export class CallLog {
  readonly calls: ReceivedCall[] = [];
  readonly unknownCalls: string[] = [];
  readonly warnings: string[] = [];
  readonly #print: (text: string) => void;

  constructor(print: (text: string) => void) {
    this.#print = print;
  }

  received(call: ReceivedCall): void {
    this.calls.push(call);
    if (this.calls.length > MAX_ENTRIES) this.calls.shift();
  }

  unknown(call: string): void {
    this.unknownCalls.push(call);
    this.warn(`unknown call ${call}`);
  }

  warn(text: string): void {
    this.warnings.push(text);
    if (this.warnings.length > MAX_ENTRIES) this.warnings.shift();
    this.#print(text);
  }
}
