/** Handles lists of checkboxes. */
import { listen } from "../../selection";
import { choiceOf, showValidity, type Field } from "./field";

export function bindChoices(field: Field): void {
  const { parameter, block } = field;
  for (const box of block[0].querySelectorAll("input"))
    listen(box, "change", () => {
      parameter.set(choiceOf(parameter.possibleValues, box.getAttribute("val")));
      showValidity(field, true);
    });
  block[0].addEventListener("click", ({ target }) => {
    const button = (target as Element).closest(".vm_showMore, .vm_hideMore");
    if (button) block[0].classList.toggle("showedMore", button.matches(".vm_showMore"));
  });
}
