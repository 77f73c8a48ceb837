import type { DisplayMessage } from "#entities/chat/types";
import { currentKit } from "./engine";

/** Sends a failed message again, of whatever kind. False: nothing is left to send it with. */
export async function retry({ _key, id }: DisplayMessage): Promise<boolean> {
  return await currentKit().syncEngine.retryMessage(_key ?? id);
}
