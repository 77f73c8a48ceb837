/** What the newcomer has entered so far, and at which step he is. Kept with his phrase until he has an account. */
import { reactive, watch } from "vue";
import { isCaptchaSolved, loadMnemonic, recordName } from "#entities/auth/registration/index";
import { sessionVault } from "#shared/lib/storage/vault";

export interface RegistrationDraft {
  /** 1: the profile, 2: the captcha, 3: the recovery phrase. */
  step: 1 | 2 | 3;
  name: string;
  about: string;
  /** Address of the uploaded picture. */
  image: string;
  hasAccepted: boolean;
}

const NAME = "form";

export function useRegistrationDraft(): RegistrationDraft {
  const stored = JSON.parse(sessionVault.get(recordName(NAME)) ?? "{}") as Partial<RegistrationDraft>;
  const draft = reactive<RegistrationDraft>({ step: 1, name: "", about: "", image: "", hasAccepted: false, ...stored });
  if (!loadMnemonic()) draft.step = 1;
  else if (draft.step === 3 && !isCaptchaSolved()) draft.step = 2;
  watch(draft, () => void sessionVault.set(recordName(NAME), JSON.stringify(draft)), { flush: "sync" });
  return draft;
}
