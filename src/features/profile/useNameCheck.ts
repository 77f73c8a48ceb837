import { computed, ref, watch, type Ref } from "vue";
import { useAuthStore } from "#entities/auth/index";
import { checkUsername } from "#entities/auth/registration/index";
import { useTranslator } from "#shared/i18n/index";
import { sleep } from "#shared/lib/async/timeout";
import { validateProfileName } from "./profileName";

const TYPING_PAUSE_MS = 500;
/** While the user types, a check disables the form's button for at most this time. */
const TYPING_CHECK_TIMEOUT_MS = 5000;
/** The check of a sent form may take longer. After this time, the chain decides about the name. */
const SUBMIT_CHECK_TIMEOUT_MS = 15_000;

/**
 * Checks a name while the user types it: first the rules, then, after a pause, whether it is taken. `current` returns the
 * account's present name, and is missing for new accounts.
 */
export function useNameCheck(name: Ref<string>, current?: () => string | undefined) {
  const auth = useAuthStore();
  const { t } = useTranslator();
  const problem = ref<ReturnType<typeof validateProfileName>>(null);
  const isChecking = ref(false);

  const isCurrent = () => name.value.trim() === current?.()?.trim();
  /** Checks only the rules. The account's present name may be older than they are. */
  const problemOf = () => (isCurrent() ? null : validateProfileName(name.value.trim(), current && auth.address));

  /** Returns whether the name is valid and free. It counts as free if no server answers in time. */
  async function check(timeoutMs = SUBMIT_CHECK_TIMEOUT_MS): Promise<boolean> {
    const checkedName = name.value.trim();
    problem.value = problemOf();
    if (problem.value || !checkedName) return false;
    if (isCurrent()) return true;
    const isTaken = !!(await Promise.race([checkUsername(checkedName), sleep(timeoutMs)]));
    if (isTaken && checkedName === name.value.trim()) problem.value = ["register.nameTaken"];
    return !isTaken;
  }

  watch(
    [name, () => current?.()],
    (_now, _before, onCleanup) => {
      problem.value = problemOf();
      isChecking.value = !problem.value && name.value.trim() !== "" && !isCurrent();
      if (!isChecking.value) return;
      let isLatest = true;
      const timer = setTimeout(async () => {
        await check(TYPING_CHECK_TIMEOUT_MS).catch((error: unknown) => console.warn("[profile]", error));
        if (isLatest) isChecking.value = false;
      }, TYPING_PAUSE_MS);
      onCleanup(() => {
        isLatest = false;
        clearTimeout(timer);
      });
    },
    { immediate: true },
  );

  return { error: computed(() => problem.value && t(...problem.value)), isChecking, check };
}
