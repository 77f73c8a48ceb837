import { CircleAlert, ShieldAlert, ShieldCheck, ShieldOff } from "@lucide/vue";
import { computed } from "vue";
import { useTorStore } from "#features/transport/index";
import { useTranslator } from "#shared/i18n/index";
import type { ShownState } from "../StatusSection.vue";

/** The status of Tor as a short text. Only phones can check the IP address that servers see. */
export function useTorState() {
  const tor = useTorStore();
  const { t } = useTranslator();

  return computed<ShownState>(() => {
    switch (tor.hintState) {
      case "loading":
        if (tor.isVerifying) return { text: t("tor.verifying") };
        return { text: tor.info || t("tor.connecting"), tone: "warn" };
      case "failed":
        return { text: t("tor.error"), tone: "bad", icon: CircleAlert };
      case "on":
        if (tor.verifyResult?.isTor === false) return { text: t("tor.notUsingTor"), tone: "bad", icon: ShieldAlert };
        return { text: tor.verifyResult?.ip || t("tor.connected"), tone: "good", icon: ShieldCheck };
      default:
        return { text: t("tor.off"), icon: ShieldOff };
    }
  });
}
