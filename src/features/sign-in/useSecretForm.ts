import { computed, ref } from "vue";
import type { SecretFault } from "#entities/auth/index";
import { useTranslator, type TextKey, type TextParameters } from "#shared/i18n/index";

/** The store's refusals, in the user's language. */
const REFUSALS: Record<string, TextKey | undefined> = {
  "Account already added": "auth.alreadyAdded",
  "Maximum 5 accounts allowed": "auth.tooManyAccounts",
};

/** A key typed into a form: hands it to `signIn`, and keeps what went wrong. */
export function useSecretForm(signIn: (secret: string) => Promise<{ error: string | null; fault?: SecretFault }>) {
  const { t } = useTranslator();
  const secret = ref("");
  const problem = ref<[key: TextKey, parameters?: TextParameters] | null>(null);
  const busy = ref(false);

  function reset(): void {
    secret.value = "";
    problem.value = null;
  }

  /** Answers true when the account is signed in. */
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
      // a phrase takes the browser a moment, in which it draws nothing: first show that something happens
      await new Promise((resolve) => setTimeout(resolve, 30));
      const { error, fault } = await signIn(typed);
      if (!error) reset();
      else if (secret.value.trim() !== typed)
        return false; // corrected meanwhile
      else if (fault) problem.value = [`auth.${fault.kind}`, { ...fault }];
      else problem.value = [REFUSALS[error] ?? "auth.invalidKey"];
      return !error;
    } catch (cause) {
      console.error("[sign-in]", cause);
      problem.value = ["register.networkErrorHint"]; // a part of the application could not be loaded
      return false;
    } finally {
      busy.value = false;
    }
  }

  return { secret, error: computed(() => problem.value && t(...problem.value)), busy, submit, reset };
}
