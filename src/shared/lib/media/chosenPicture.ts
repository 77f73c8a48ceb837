import { translate } from "#shared/i18n/index";
import { isCanvasHidden } from "./hiddenCanvas";
import { useToast } from "../page/toast";

const READING_TIME_MS = 15_000;

/**
 * What was chosen in a file field, to be drawn anew; nothing where the browser doesn't let the page do that. The field is
 * emptied, so that the same file may be chosen again.
 */
export function takeChosenPicture({ target }: Event): File | undefined {
  const field = target as HTMLInputElement;
  const file = field.files?.[0];
  field.value = "";
  if (!file || !isCanvasHidden()) return file;
  useToast().toast(translate("profile.canvasHidden"), "error", READING_TIME_MS);
}
