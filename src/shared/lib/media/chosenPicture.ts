import { translate } from "#shared/i18n/index";
import { isCanvasHidden } from "./hiddenCanvas";
import { useToast } from "../page/toast";

const READING_TIME_MS = 15_000;

/**
 * The picture that was chosen in a file field, for resizing on a canvas. Undefined, with a notice, where the browser doesn't let the
 * page read a canvas. Clears the field, so that the user can choose the same file again.
 */
export function takeChosenPicture({ target }: Event): File | undefined {
  const field = target as HTMLInputElement;
  const file = field.files?.[0];
  field.value = "";
  if (!file || !isCanvasHidden()) return file;
  useToast().toast(translate("profile.canvasHidden"), "error", READING_TIME_MS);
}
