import { loadCurrentTexts, translate } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";

const READING_TIME_MS = 8000;

/** Else the next page would pass for what the link was meant to open. */
export async function tellOfWrongLink(): Promise<void> {
  await loadCurrentTexts(); // it may have started the page
  useToast().toast(translate("invite.malformed"), "error", READING_TIME_MS);
}
