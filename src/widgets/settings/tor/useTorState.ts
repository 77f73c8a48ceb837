import { CircleAlert, ShieldAlert, ShieldCheck, ShieldOff } from "@lucide/vue";
import { computed, type FunctionalComponent } from "vue";
import { useTorStore } from "#features/transport/index";
import { useTranslator } from "#shared/i18n/index";

interface TorState {
  text: string;
  tone?: "good" | "warn" | "bad";
  /** Without one it is at work. */
  icon?: FunctionalComponent;
}

/** How Tor is, in a few words. Only phones can look from outside at the address that others see. */
export function useTorState() {
  const tor = useTorStore();
  const { t } = useTranslator();

  return computed<TorState>(() => {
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
