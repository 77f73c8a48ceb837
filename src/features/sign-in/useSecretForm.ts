import { ref } from "vue";
import type { TextKey } from "#shared/i18n/index";

/** The store's refusals, in the user's language. */
const REFUSALS: Record<string, TextKey | undefined> = {
  "Account already added": "auth.alreadyAdded",
  "Maximum 5 accounts allowed": "auth.tooManyAccounts",
};

/** A key typed into a form: hands it to `signIn`, and keeps what went wrong. */
export function useSecretForm(signIn: (secret: string) => Promise<{ error: string | null }>) {
  const secret = ref("");
  const error = ref<TextKey | null>(null);
  const busy = ref(false);

  /** Answers true when the account is signed in. */
  async function submit(): Promise<boolean> {
    if (busy.value) return false;
    error.value = null;
    const typed = secret.value.trim();
    if (!typed) {
      error.value = "auth.enterKeyError";
      return false;
    }
    busy.value = true;
    try {
      // a phrase takes the browser a moment, in which it draws nothing: first show that something happens
      await new Promise((resolve) => setTimeout(resolve, 30));
      const { error: refusal } = await signIn(typed);
      if (refusal) error.value = REFUSALS[refusal] ?? "auth.invalidKey";
      else secret.value = "";
      return !refusal;
    } catch (cause) {
      console.error("[sign-in]", cause);
      error.value = "register.networkErrorHint"; // a part of the application could not be loaded
      return false;
    } finally {
      busy.value = false;
    }
  }

  return { secret, error, busy, submit };
}
