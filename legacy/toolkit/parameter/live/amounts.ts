/** Amounts of money, and ranges of numbers. */
import { listen } from "../../selection";
import { plainAmount } from "../../amounts";
import { coins } from "../inputs";
import { maskOf } from "../masks";
import { mark, type Field } from "./field";

export function bindAmounts(field: Field): void {
  const { parameter, block } = field;
  const isRange = parameter.type !== "cash";
  const clean = maskOf(parameter.type, parameter.format, parameter.require)?.clean ?? plainAmount;
  const shownCoins = block[0].querySelectorAll(".convertValue");
  for (const [index, input] of block[0].querySelectorAll("input").entries()) {
    const read = () => clean(input.value) || input.value;
    const convert = () => shownCoins[index]?.replaceChildren(String(coins(parameter, read()) ?? ""));
    listen(input, "keyup", convert);
    listen(input, "change", () => {
      input.value = read();
      mark(field, parameter.isValid(input.value));
      parameter.set(input.value, index);
      if (isRange) input.value = parameter.value[index];
      convert();
    });
  }
}
