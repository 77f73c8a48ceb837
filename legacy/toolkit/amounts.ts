/** Amounts in the fields of a form, with the separators and signs that their owner wants. */
import { maskValue } from "../lib/masks.ts";

export type AmountMask = Omit<Parameters<typeof maskValue>[0], "value">;

/** Never the same one twice: what is shown has to be read again. */
const separators = ({ decimal, thousands }: AmountMask) => ({
  decimal: decimal || ".",
  thousands: thousands || (decimal === "," ? "." : ","),
});

export const rounded = (amount: number, { precision, allowNegative = true }: AmountMask): number =>
  Number((allowNegative ? amount : Math.abs(amount)).toFixed(precision ?? 0));

/** Written with its decimals first: the mask only puts the signs in. */
export const shownAmount = (amount: number, mask: AmountMask): string =>
  maskValue({ ...mask, ...separators(mask), value: amount.toFixed(mask.precision ?? 0) });

/** What somebody has typed, with or without the signs; 0 for what is no number. */
export function readAmount(text: string, mask: AmountMask): number {
  const { prefix = "", suffix = "" } = mask;
  const { decimal, thousands } = separators(mask);
  const isNegative = text.trim().startsWith("-");
  const typed = text.replace("-", "").replace(prefix, "");
  const digits = (typed.endsWith(suffix) ? typed.slice(0, typed.length - suffix.length) : typed)
    .replaceAll(thousands, "")
    .replace(decimal, ".")
    .replace(/[^\d.]/g, "");
  return (isNegative ? -1 : 1) * (Number(digits) || 0);
}
