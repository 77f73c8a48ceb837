import { loadCurrentTexts, translate } from "#shared/i18n/index";
import { useToast } from "#shared/lib/page/toast";

const READING_TIME_MS = 8000;

/** Shows that a link is malformed. Otherwise the page that opens instead would look like its target. */
export async function reportWrongLink(): Promise<void> {
  await loadCurrentTexts(); // the link may have started the page
  useToast().toast(translate("invite.malformed"), "error", READING_TIME_MS);
}
