import { computed } from "vue";
import { useCallStore } from "#features/calls/index";
import { useTranslator } from "#shared/i18n/index";
import { formatLength } from "#shared/lib/text/format";

/** How far the call has got, in words, and its length once the two are connected. */
export function useCallState() {
  const call = useCallStore();
  const { t } = useTranslator();
  const isConnected = computed(() => call.activeCall?.status === "connected");
  const stateText = computed(() => {
    if (isConnected.value) return formatLength(call.callTimer);
    const isRinging = call.activeCall?.direction === "outgoing" && !call.remoteStream;
    return t(isRinging ? "call.calling" : "call.connecting");
  });
  return { isConnected, stateText };
}
