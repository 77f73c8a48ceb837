import { EventEmitter } from "node:events";

/** The shell as the page sees it. Replies are given by path or action; the others never get one. */
export class Shell extends EventEmitter {
  replies: Record<string, object> = {};
  sent: any[] = [];

  send(channel: string, message: any): void {
    this.sent.push(message);
    const reply = this.replies[message.path ?? message.action ?? "socket"];
    this.emit(channel, {}, { id: "of somebody else", data: "wrong" });
    if (reply) queueMicrotask(() => this.emit(channel, {}, { id: message.id, ...reply }));
  }
}
