/** The WebSocket that notifies signed-in clients of new blocks, their own transactions and changed profiles. */
import type { Server } from "node:http";
import { WebSocketServer, type WebSocket } from "ws";
import type { Block } from "./chain.ts";
import type { CallLog } from "./callLog.ts";
import { notificationsFor } from "./notifications.ts";
import { signatureProblem } from "./signatures.ts";

export class NotificationSocket {
  /** Registered addresses by connection. The device id can't be the key, since it is the same in every installation. */
  readonly #addresses = new Map<WebSocket, Set<string>>();
  readonly #node: string;
  readonly #log: CallLog;

  constructor(server: Server, { log }: { log: CallLog }, node: string) {
    this.#node = node;
    this.#log = log;
    new WebSocketServer({ server }).on("connection", (socket) => {
      this.#addresses.set(socket, new Set());
      socket.on("message", (data) => this.#receive(socket, String(data)));
      socket.on("close", () => this.#addresses.delete(socket));
      socket.on("error", () => socket.terminate());
    });
  }

  /** Sends the block and changed profiles to all clients, and transactions to their addresses. */
  sendBlock({ height, time, transactions }: Block): void {
    for (const [socket, addresses] of this.#addresses) {
      if (!addresses.size) continue;
      const notifications = transactions.flatMap((transaction) =>
        [...addresses].flatMap((address) => notificationsFor(address, transaction, this.#node)),
      );
      for (const message of [{ msg: "new block", height, time }, ...notifications])
        socket.send(JSON.stringify(message));
    }
  }

  notify(address: string, message: object): void {
    for (const [socket, addresses] of this.#addresses) if (addresses.has(address)) socket.send(JSON.stringify(message));
  }

  drop(): void {
    for (const socket of this.#addresses.keys()) socket.terminate();
  }

  #receive(socket: WebSocket, text: string): void {
    const message = parse(text);
    const registered = this.#addresses.get(socket);
    if (!registered) return;
    const problem = registrationProblem(message, registered);
    if (message?.msg === "unsubscribe") {
      registered.delete(message.addr);
    } else if (problem) {
      this.#log.warn(`notification socket: ${problem}`);
      socket.close(1008, problem);
    } else {
      registered.add(message!.address);
      this.#log.received({ node: this.#node, call: "register", body: message! });
      socket.send(JSON.stringify({ msg: "registered", addr: message!.address }));
    }
  }
}

function parse(text: string): Record<string, any> | undefined {
  try {
    const message: unknown = JSON.parse(text);
    return typeof message === "object" && message !== null ? message : undefined;
  } catch {
    return undefined;
  }
}

/** The first address of a connection must be the signer's own. After it, other addresses of the same wallet may follow. */
function registrationProblem(message: Record<string, any> | undefined, registered: Set<string>): string | undefined {
  if (!message) return "expected a JSON object";
  const problem = signatureProblem(message.signature);
  if (problem) return problem;
  if (typeof message.device !== "string" || !message.device) return "no device id";
  if (!Number.isInteger(message.block)) return "no block height";
  const signer = message.signature.address;
  return message.address === signer || registered.has(signer) ? undefined : "signed for another address";
}
