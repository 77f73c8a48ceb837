import { computed, ref, watch, type Ref } from "vue";
import { useAuthStore } from "#entities/auth/index";
import { checkUsername } from "#entities/auth/registration/index";
import { useTranslator } from "#shared/i18n/index";
import { sleep } from "#shared/lib/async/timeout";
import { validateProfileName } from "./profileName";

const TYPING_PAUSE_MS = 500;
/** While somebody types, the form goes on then: the name is checked again when it is sent. */
const TYPING_LIMIT_MS = 5000;
/** Then the chain has the last word. */
const LIMIT_MS = 15_000;

/**
 * Follows a name while it is typed: first the rules, then, after a pause, whether somebody has it. `current` is the name
 * that the account has already; newcomers have none.
 */
export function useNameCheck(name: Ref<string>, current?: () => string | undefined) {
  const auth = useAuthStore();
  const { t } = useTranslator();
  const fault = ref<ReturnType<typeof validateProfileName>>(null);
  const isChecking = ref(false);

  const isCurrent = () => name.value.trim() === current?.()?.trim();
  /** By the rules alone; old names need not keep them. */
  const faultOf = () => (isCurrent() ? null : validateProfileName(name.value.trim(), current && auth.address));

  /** Answers whether the name can be had, as far as anybody could tell in time. */
  async function check(limit = LIMIT_MS): Promise<boolean> {
    const wanted = name.value.trim();
    fault.value = faultOf();
    if (fault.value || !wanted) return false;
    if (isCurrent()) return true;
    const isTaken = !!(await Promise.race([checkUsername(wanted), sleep(limit)]));
    if (isTaken && wanted === name.value.trim()) fault.value = ["register.nameTaken"];
    return !isTaken;
  }

  watch(
    [name, () => current?.()],
    (_now, _before, onCleanup) => {
      fault.value = faultOf();
      isChecking.value = !fault.value && name.value.trim() !== "" && !isCurrent();
      if (!isChecking.value) return;
      let isLatest = true;
      const timer = setTimeout(async () => {
        await check(TYPING_LIMIT_MS).catch((error: unknown) => console.warn("[profile]", error));
        if (isLatest) isChecking.value = false;
      }, TYPING_PAUSE_MS);
      onCleanup(() => {
        isLatest = false;
        clearTimeout(timer);
      });
    },
    { immediate: true },
  );

  return { error: computed(() => fault.value && t(...fault.value)), isChecking, check };
}
