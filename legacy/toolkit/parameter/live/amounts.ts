/** Amounts of money, and ranges of numbers. */
import { listen } from "../../selection.ts";
import { coins } from "../inputs.ts";
import { mark, type Field } from "./field.ts";

export function bindAmounts(field: Field): void {
  const { parameter, block } = field;
  const isRange = parameter.type !== "cash";
  const shownCoins = block[0].querySelectorAll(".convertValue");
  for (const [index, input] of block[0].querySelectorAll("input").entries()) {
    const convert = () => shownCoins[index]?.replaceChildren(String(coins(parameter, input.value) ?? ""));
    listen(input, "keyup", convert);
    listen(input, "change", () => {
      mark(field, parameter.isValid(input.value));
      parameter.set(input.value, index);
      if (isRange) input.value = parameter.value[index];
      convert();
    });
  }
}
