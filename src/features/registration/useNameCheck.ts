import { ref, watch, type Ref } from "vue";
import { checkUsername } from "#entities/auth/registration/index";
import { validateProfileName } from "#features/profile/index";
import { useTranslator } from "#shared/i18n/index";

const TYPING_PAUSE_MS = 500;

/** Follows a name while it is typed: first the rules, then, after a pause, whether somebody has it. */
export function useNameCheck(name: Ref<string>) {
  const { t } = useTranslator();
  const error = ref<string | null>(null);
  const isChecking = ref(false);

  /** Answers whether the name can be had. */
  async function check(): Promise<boolean> {
    const wanted = name.value.trim();
    const fault = validateProfileName(wanted);
    error.value = fault && t(...fault);
    if (fault || !wanted) return false;
    const isTaken = (await checkUsername(wanted)) !== null;
    if (isTaken && wanted === name.value.trim()) error.value = t("register.nameTaken");
    return !isTaken;
  }

  watch(
    name,
    (_name, _before, onCleanup) => {
      const fault = validateProfileName(name.value.trim());
      error.value = fault && t(...fault);
      isChecking.value = !fault && name.value.trim() !== "";
      if (!isChecking.value) return;
      let isCurrent = true;
      const timer = setTimeout(async () => {
        await check();
        if (isCurrent) isChecking.value = false;
      }, TYPING_PAUSE_MS);
      onCleanup(() => {
        isCurrent = false;
        clearTimeout(timer);
      });
    },
    { immediate: true },
  );

  return { error, isChecking, check };
}
