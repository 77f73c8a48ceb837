import { EventEmitter } from "node:events";

/** A fake desktop shell for tests. `replies` are found by path or action; other requests get no answer. */
export class Shell extends EventEmitter {
  replies: Record<string, object> = {};
  sent: any[] = [];

  send(channel: string, message: any): void {
    this.sent.push(message);
    const reply = this.replies[message.path ?? message.action ?? "socket"];
    this.emit(channel, {}, { id: "of another request", data: "wrong" });
    if (reply) queueMicrotask(() => this.emit(channel, {}, { id: message.id, ...reply }));
  }
}
