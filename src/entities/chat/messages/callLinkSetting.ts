/** The setting whether a call opens as soon as the user has sent a link to it. */
import { readonly, ref } from "vue";
import { useStoredValue } from "#shared/lib/storage/storedValue";

const stored = useStoredValue("call_link_auto_open", true);
const autoOpenAfterSend = ref(stored.value);

function setAutoOpenAfterSend(value: boolean): void {
  autoOpenAfterSend.value = value;
  stored.setLSValue(value);
}

export const useCallLinkAutoOpen = () => ({ autoOpenAfterSend: readonly(autoOpenAfterSend), setAutoOpenAfterSend });
