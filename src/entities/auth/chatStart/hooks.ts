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

/** Registers hooks for every chat start from now on. Returns how to remove them. */
export function onChatStart(hook: ChatHooks): () => void {
  hooks.add(hook);
  return () => void hooks.delete(hook);
}

export async function runChatHooks<K extends keyof ChatHooks>(
  name: K,
  ...args: Parameters<NonNullable<ChatHooks[K]>>
): Promise<void> {
  // who is removed meanwhile still hears of it
  for (const hook of Array.from(hooks)) {
    try {
      await (hook[name] as ((...args: unknown[]) => unknown) | undefined)?.(...args);
    } catch (error) {
      console.error(`[auth] chat hook "${name}" failed:`, error);
    }
  }
}
