/** Handles amounts of money and number ranges. */
import { listen } from "../../selection";
import { normalizeAmount } from "../../amounts";
import { coins } from "../inputs";
import { maskOf } from "../masks";
import { showValidity, type Field } from "./field";

export function bindAmounts(field: Field): void {
  const { parameter, block } = field;
  const isRange = parameter.type !== "cash";
  const clean = maskOf(parameter.type, parameter.format, parameter.require)?.clean ?? normalizeAmount;
  const coinElements = block[0].querySelectorAll(".convertValue");
  for (const [index, input] of block[0].querySelectorAll("input").entries()) {
    const read = () => clean(input.value) || input.value;
    const convert = () => coinElements[index]?.replaceChildren(String(coins(parameter, read()) ?? ""));
    listen(input, "keyup", convert);
    listen(input, "change", () => {
      input.value = read();
      showValidity(field, parameter.isValid(input.value));
      parameter.set(input.value, index);
      if (isRange) input.value = parameter.value[index];
      convert();
    });
  }
}
