import type { MatrixClient } from "matrix-js-sdk";
import { shallowRef } from "vue";
import { translate } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";
import { torIsRequired } from "#shared/native/torChoice";

/** Set while the user is asked whether a relay may see their IP address. The dialog calls it with the answer. */
export const relayQuestion = shallowRef<((agreed: boolean) => void) | null>(null);

/**
 * Calls can't use Tor. If the user requires Tor, a call goes through a relay, which hides their IP address from the other
 * person, and the user decides at each call whether the relay may see it.
 */
export async function confirmRelay(client: MatrixClient): Promise<boolean> {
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
