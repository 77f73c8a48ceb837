import { computed, ref } from "vue";
import { useWalletStore } from "#entities/platform/wallet/index";
import { useTranslator } from "#shared/i18n/index";
import { sleep } from "#shared/lib/async/timeout";
import { useToast } from "#shared/lib/page/toast";

/** The loading state is shown at least this long, since most responses are too fast to be noticed. */
const MIN_LOADING_MS = 500;

/** For buttons that show and refresh the balance. */
export function useBalance() {
  const wallet = useWalletStore();
  const { t } = useTranslator();
  const { toast } = useToast();
  const isRefreshing = ref(false);

  async function refresh(): Promise<void> {
    isRefreshing.value = true;
    await Promise.all([wallet.refresh(), sleep(MIN_LOADING_MS)]);
    isRefreshing.value = false;
    if (wallet.status === "error") toast(t("register.networkErrorHint"), "error");
  }

  return { isLoading: computed(() => isRefreshing.value || wallet.status === "loading"), refresh };
}
