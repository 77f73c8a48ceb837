/** Shows a suggested completion behind the typed text. The right arrow key accepts it. */
import { listen } from "../../selection";
import type { Field } from "./field";

/**
 * Requests a completion on each keyup and on focus, and shows it in a ghost element together with
 * the typed text. `suggestion` holds what the arrow key would accept, and is emptied by a new
 * request, by accepting and by leaving the field.
 */
const EMPTY = "\u00A0";

export function bindSuggestions({ parameter, block: [input] }: Field): void {
  const ghost = input.closest(".vc_autosearchInput")!.querySelector(".placeholderghost")!;
  const suggest = parameter.autoSearch as Extract<typeof parameter.autoSearch, Function>;
  let suggestion = "";
  const show = (text = input.value) => (ghost.textContent = text || EMPTY);

  function requestSuggestion(event: Event): void {
    suggestion = "";
    show();
    const text = input.value;
    if (!text || (event as KeyboardEvent).key === "Enter") return;
    suggest(text, parameter, (found = "") => {
      // A late answer to an older text is ignored. For "ne", the answer "New York" is shown as
      // "new York", but accepting it enters "New York".
      if (input.value !== text || !found.toLowerCase().startsWith(text.toLowerCase())) return;
      suggestion = found;
      show(text + found.slice(text.length));
    });
  }
  listen(input, "keydown", (event) => {
    if ((event as KeyboardEvent).key !== "ArrowRight" || !suggestion) return;
    input.value = suggestion;
    suggestion = "";
    show(EMPTY);
    // Setting `value` from code fires no event, so the change is announced here.
    input.dispatchEvent(new Event("change", { bubbles: true }));
  });
  listen(input, "keyup", requestSuggestion);
  listen(input, "focus", requestSuggestion);
  listen(input, "blur", () => {
    suggestion = "";
    show(EMPTY);
  });
}
