/** Handles date ranges, and opening hours for each day. */
import { listen } from "../../selection";
import { toInputDay, toStoredDay } from "../days";
import { showValidity, type Field } from "./field";

export function bindDays({ parameter, block }: Field): void {
  const inputs = block[0].querySelectorAll("input");
  /** Each date limits the other one. */
  const limit = () => {
    const [from, to] = parameter.value;
    inputs[1].min = toInputDay(from || parameter.options.min);
    inputs[0].max = toInputDay(to || parameter.options.max);
  };
  for (const [index, input] of inputs.entries())
    listen(input, "change", () => {
      parameter.set(toStoredDay(input.value), index);
      limit();
    });
  limit();
}

/** The page renders these fields itself. */
export function bindHours(field: Field): void {
  listen(field.block[0], "change", ({ target }) => {
    const select = target as HTMLSelectElement;
    const day = select.closest(".dayrow")?.getAttribute("day");
    const bound = select.closest(".trange")?.getAttribute("index");
    if (!day) return;
    const text = select.selectedOptions[0].text;
    field.parameter.set(text === "false" ? null : text, day, bound);
    showValidity(field, true);
  });
}
