/** The input and step of an unfinished registration, which the vault keeps with the recovery phrase. */
import { reactive, watch } from "vue";
import { isCaptchaSolved, loadMnemonic, recordName } from "#entities/auth/registration/index";
import { sessionVault } from "#shared/lib/storage/vault";

export interface RegistrationDraft {
  /** 1: the profile, 2: the captcha, 3: the recovery phrase. */
  step: 1 | 2 | 3;
  name: string;
  about: string;
  /** URL of the uploaded picture. */
  image: string;
  hasAccepted: boolean;
}

const RECORD_NAME = "form";

export function useRegistrationDraft(): RegistrationDraft {
  const stored = JSON.parse(sessionVault.get(recordName(RECORD_NAME)) ?? "{}") as Partial<RegistrationDraft>;
  const draft = reactive<RegistrationDraft>({ step: 1, name: "", about: "", image: "", hasAccepted: false, ...stored });
  if (!loadMnemonic()) draft.step = 1;
  else if (draft.step === 3 && !isCaptchaSolved()) draft.step = 2;
  watch(draft, () => void sessionVault.set(recordName(RECORD_NAME), JSON.stringify(draft)), { flush: "sync" });
  return draft;
}
