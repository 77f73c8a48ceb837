import { computed, ref } from "vue";
import { useWalletStore } from "#entities/platform/wallet/index";
import { useTranslator } from "#shared/i18n/index";
import { sleep } from "#shared/lib/async/timeout";
import { useToast } from "#shared/lib/page/toast";

/** Most answers come too soon for anybody to see that the balance was asked for. */
const VISIBLE_MS = 500;

/** For buttons that show the balance and ask for it anew. */
export function useBalance() {
  const wallet = useWalletStore();
  const { t } = useTranslator();
  const { toast } = useToast();
  const isPressed = ref(false);

  async function refresh(): Promise<void> {
    isPressed.value = true;
    await Promise.all([wallet.refresh(), sleep(VISIBLE_MS)]);
    isPressed.value = false;
    if (wallet.status === "error") toast(t("register.networkErrorHint"), "error");
  }

  return { isLoading: computed(() => isPressed.value || wallet.status === "loading"), refresh };
}
