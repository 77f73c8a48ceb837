import { translate } from "#shared/i18n/index";
import { isCanvasProtected } from "./canvasProtection";
import { useToast } from "../page/toast";

const READING_TIME_MS = 15_000;

/**
 * Returns the picture that the user has chosen in a file field, and clears the field, so that the same file can be chosen again. The
 * picture will be resized on a canvas: where the browser doesn't let the page read one, shows a notice and returns undefined.
 */
export function takeChosenPicture({ target }: Event): File | undefined {
  const field = target as HTMLInputElement;
  const file = field.files?.[0];
  field.value = "";
  if (!file || !isCanvasProtected()) return file;
  useToast().toast(translate("profile.canvasHidden"), "error", READING_TIME_MS);
}
