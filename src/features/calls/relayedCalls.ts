import type { MatrixClient } from "matrix-js-sdk";
import { shallowRef } from "vue";
import { translate } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";
import { torIsRequired } from "#shared/native/torChoice";

/** Whether a relay may see the person's address. Whoever shows the question calls this with the answer. */
export const relayQuestion = shallowRef<((agreed: boolean) => void) | null>(null);

/**
 * A call can't go through Tor. Who wants everything to go through it is called by way of a relay, which hides their address
 * from the other person, and decides at each call whether the relay may see it.
 */
export async function agreesToRelay(client: MatrixClient): Promise<boolean> {
  if (!torIsRequired()) return true;
  relayQuestion.value?.(false);
  await client.checkTurnServers();
  const hasRelay = client.getTurnServers().some(({ urls }) => urls.some((url) => url.startsWith("turn")));
  if (!hasRelay) {
    useToast().toast(translate("call.relay.missing"), "error");
    return false;
  }
  const { promise, resolve } = Promise.withResolvers<boolean>();
  relayQuestion.value = (agreed) => {
    relayQuestion.value = null;
    resolve(agreed);
  };
  return promise;
}
