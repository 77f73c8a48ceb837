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
  const { decimal, thousands } = separators(mask);
  const bare = text
    .replace("-", "")
    .replace(mask.prefix ?? "", "")
    .replace(/\s/g, "")
    .split(thousands)
    .reduce((whole, part) => whole + (/^\d{3}(?!\d)/.test(part) ? "" : ".") + part) // "1,500", but "1,5" as others write it
    .replace(decimal, ".");
  const [amount] = /\d+\.?\d*|\.\d+/.exec(bare) ?? [0];
  return text.trim().startsWith("-") ? -amount : Number(amount);
}
