import { computed } from "vue";
import { useCallStore } from "#features/calls/index";
import { useTranslator } from "#shared/i18n/index";
import { formatLength } from "#shared/lib/text/format";

/** The status of the call as a text, and its duration once it is connected. */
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
