/** The rest of a text, shown behind what is typed. The right arrow key takes it. */
import { listen } from "../../selection";
import type { Field } from "./field";

const NOTHING = "\u00A0";

export function bindSuggestions({ parameter, block: [input] }: Field): void {
  const ghost = input.closest(".vc_autosearchInput")!.querySelector(".placeholderghost")!;
  const suggest = parameter.autoSearch as Extract<typeof parameter.autoSearch, Function>;
  let suggestion = "";
  const show = (text = input.value) => (ghost.textContent = text || NOTHING);

  function ask(event: Event): void {
    suggestion = "";
    show();
    const text = input.value;
    if (!text || (event as KeyboardEvent).key === "Enter") return;
    suggest(text, parameter, (found = "") => {
      if (input.value !== text || !found.toLowerCase().startsWith(text.toLowerCase())) return;
      suggestion = found;
      show(text + found.slice(text.length));
    });
  }
  listen(input, "keydown", (event) => {
    if ((event as KeyboardEvent).key !== "ArrowRight" || !suggestion) return;
    input.value = suggestion;
    suggestion = "";
    show(NOTHING);
    input.dispatchEvent(new Event("change", { bubbles: true }));
  });
  listen(input, "keyup", ask);
  listen(input, "focus", ask);
  listen(input, "blur", () => {
    suggestion = "";
    show(NOTHING);
  });
}
