import type { MatrixClientService } from "#entities/chat/matrix/index";
import type { MatrixCall } from "matrix-js-sdk/lib/webrtc/call";

/** What higher layers (calls, push) do when an account's chat starts and ends. A failing hook never stops the start. */
export interface ChatHooks {
  /** The service is about to connect. */
  connecting?(service: MatrixClientService): void | Promise<void>;
  /** The account's chat is connected. */
  ready?(service: MatrixClientService): void | Promise<void>;
  incomingCall?(call: MatrixCall): void;
  /** The account is left: logout, or a switch to another one. */
  stop?(): void | Promise<void>;
}

const hooks = new Set<ChatHooks>();

/** That of the chat which is connected now. */
let connected: MatrixClientService | undefined;

/** Calls that came while nobody could let them ring. */
let unheard: MatrixCall[] = [];

/**
 * Registers hooks for every chat start from now on, and for a chat that is connected already: after a sign-in the code of
 * the higher layers may come later than the server's answer. Returns how to remove them.
 */
export function onChatStart(hook: ChatHooks): () => void {
  hooks.add(hook);
  if (connected) void run(hook, "ready", [connected]);
  if (hook.incomingCall) {
    for (const call of unheard) void run(hook, "incomingCall", [call]);
    unheard = [];
  }
  return () => void hooks.delete(hook);
}

type Arguments<K extends keyof ChatHooks> = Parameters<NonNullable<ChatHooks[K]>>;

async function run<K extends keyof ChatHooks>(hook: ChatHooks, name: K, args: Arguments<K>): Promise<void> {
  try {
    await (hook[name] as ((...args: unknown[]) => unknown) | undefined)?.(...args);
  } catch (error) {
    console.error(`[auth] chat hook "${name}" failed:`, error);
  }
}

export async function runChatHooks<K extends keyof ChatHooks>(name: K, ...args: Arguments<K>): Promise<void> {
  if (name === "ready") [connected] = args as Arguments<"ready">;
  if (name === "stop") {
    connected = undefined;
    unheard = [];
  }
  if (name === "incomingCall" && ![...hooks].some((hook) => hook.incomingCall))
    unheard.push(...(args as Arguments<"incomingCall">));
  // who is removed meanwhile still hears of it
  for (const hook of Array.from(hooks)) await run(hook, name, args);
}
