import type { MatrixClientService } from "#entities/chat/matrix/index";
import type { MatrixCall } from "matrix-js-sdk/lib/webrtc/call";

/** What higher layers (calls, push) do when an account's chat starts and ends. A failing hook never stops the start. */
export interface ChatHooks {
  /** The service is about to connect. */
  connecting?(service: MatrixClientService): void | Promise<void>;
  ready?(service: MatrixClientService): void | Promise<void>;
  incomingCall?(call: MatrixCall): void;
  /** Before a logout or a switch to another account. */
  stop?(): void | Promise<void>;
}

const hooks = new Set<ChatHooks>();

let connectedService: MatrixClientService | undefined;

/** Calls that came before a hook for incoming calls was registered. */
let pendingCalls: MatrixCall[] = [];

/**
 * Registers a hook for every chat start. If the chat is connected already, `ready` is called at once: after a sign-in, the
 * code of the higher layers may load later than the server responds. The returned function removes the hook.
 */
export function onChatStart(hook: ChatHooks): () => void {
  hooks.add(hook);
  if (connectedService) void runHook(hook, "ready", [connectedService]);
  if (hook.incomingCall) {
    for (const call of pendingCalls) void runHook(hook, "incomingCall", [call]);
    pendingCalls = [];
  }
  return () => void hooks.delete(hook);
}

type Arguments<K extends keyof ChatHooks> = Parameters<NonNullable<ChatHooks[K]>>;

async function runHook<K extends keyof ChatHooks>(hook: ChatHooks, name: K, args: Arguments<K>): Promise<void> {
  try {
    await (hook[name] as ((...args: unknown[]) => unknown) | undefined)?.(...args);
  } catch (error) {
    console.error(`[auth] chat hook "${name}" failed:`, error);
  }
}

export async function runChatHooks<K extends keyof ChatHooks>(name: K, ...args: Arguments<K>): Promise<void> {
  if (name === "ready") [connectedService] = args as Arguments<"ready">;
  if (name === "stop") {
    connectedService = undefined;
    pendingCalls = [];
  }
  if (name === "incomingCall" && ![...hooks].some((hook) => hook.incomingCall))
    pendingCalls.push(...(args as Arguments<"incomingCall">));
  // a copy: a hook that is removed meanwhile still runs
  for (const hook of Array.from(hooks)) await runHook(hook, name, args);
}
