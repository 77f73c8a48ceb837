import { computed, ref, watch, type Ref } from "vue";
import { checkUsername } from "#entities/auth/registration/index";
import { validateProfileName } from "#features/profile/index";
import { useTranslator } from "#shared/i18n/index";

const TYPING_PAUSE_MS = 500;

/** Follows a name while it is typed: first the rules, then, after a pause, whether somebody has it. */
export function useNameCheck(name: Ref<string>) {
  const { t } = useTranslator();
  const fault = ref<ReturnType<typeof validateProfileName>>(null);
  const isChecking = ref(false);

  /** Answers whether the name can be had. */
  async function check(): Promise<boolean> {
    const wanted = name.value.trim();
    fault.value = validateProfileName(wanted);
    if (fault.value || !wanted) return false;
    const isTaken = (await checkUsername(wanted)) !== null;
    if (isTaken && wanted === name.value.trim()) fault.value = ["register.nameTaken"];
    return !isTaken;
  }

  watch(
    name,
    (_name, _before, onCleanup) => {
      fault.value = validateProfileName(name.value.trim());
      isChecking.value = !fault.value && name.value.trim() !== "";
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

  return { error: computed(() => fault.value && t(...fault.value)), isChecking, check };
}
