import { computed, ref } from "vue";
import type { SecretFault } from "#entities/auth/index";
import { useTranslator, type TextKey, type TextParameters } from "#shared/i18n/index";

/** Texts for the store's errors. */
const ERROR_TEXTS: Record<string, TextKey | undefined> = {
  "Account already added": "auth.alreadyAdded",
  "Maximum 5 accounts allowed": "auth.tooManyAccounts",
};

/** State of a form for a private key: passes the key to `signIn`, and returns the error. */
export function useSecretForm(signIn: (secret: string) => Promise<{ error: string | null; fault?: SecretFault }>) {
  const { t } = useTranslator();
  const secret = ref("");
  const problem = ref<[key: TextKey, parameters?: TextParameters] | null>(null);
  const busy = ref(false);

  function reset(): void {
    secret.value = "";
    problem.value = null;
  }

  /** Returns whether the account is signed in. */
  async function submit(): Promise<boolean> {
    if (busy.value) return false;
    problem.value = null;
    const typed = secret.value.trim();
    if (!typed) {
      problem.value = ["auth.enterKeyError"];
      return false;
    }
    busy.value = true;
    try {
      // lets the browser render the busy state first, since converting a phrase blocks the page
      await new Promise((resolve) => setTimeout(resolve, 30));
      const { error, fault } = await signIn(typed);
      if (!error) reset();
      else if (secret.value.trim() !== typed)
        return false; // the user has changed the text meanwhile
      else if (fault) problem.value = [`auth.${fault.kind}`, { ...fault }];
      else problem.value = [ERROR_TEXTS[error] ?? "auth.invalidKey"];
      return !error;
    } catch (cause) {
      console.error("[sign-in]", cause);
      problem.value = ["register.networkErrorHint"]; // for example when code could not be loaded
      return false;
    } finally {
      busy.value = false;
    }
  }

  return { secret, error: computed(() => problem.value && t(...problem.value)), busy, submit, reset };
}
