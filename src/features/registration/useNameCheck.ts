import { computed, ref, watch, type Ref } from "vue";
import { checkUsername } from "#entities/auth/registration/index";
import { validateProfileName } from "#features/profile/index";
import { useTranslator } from "#shared/i18n/index";
import { withTimeout } from "#shared/lib/timeout";

const TYPING_PAUSE_MS = 500;
/** The form goes on then: the name is checked again when it is sent. */
const CHECK_LIMIT_MS = 5000;

/** Follows a name while it is typed: first the rules, then, after a pause, whether somebody has it. */
export function useNameCheck(name: Ref<string>) {
  const { t } = useTranslator();
  const fault = ref<ReturnType<typeof validateProfileName>>(null);
  const isChecking = ref(false);

  /** Answers whether the name can be had. Throws when nobody could tell in time. */
  async function check(): Promise<boolean> {
    const wanted = name.value.trim();
    fault.value = validateProfileName(wanted);
    if (fault.value || !wanted) return false;
    const isTaken = (await withTimeout(checkUsername(wanted), CHECK_LIMIT_MS, "checkUsername")) !== null;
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
        await check().catch((error: unknown) => console.warn("[register]", error));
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
