/** Amounts in the fields of a form, with the separators and signs that their owner wants. */
import { maskValue } from "../lib/masks";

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

/**
 * What somebody has typed, with or without the signs, as "-1234.5"; empty for what is no number. People write decimals with a
 * point or a comma, whatever the field does: the last sign begins them, unless it can only part thousands.
 */
export function plainAmount(text: string, mask: AmountMask = {}): string {
  const bare = text.replace("-", "").replace(mask.prefix ?? "", "");
  const [number = ""] = /[\d.,]*\d/.exec(bare.replace(/[\s'’]/g, "")) ?? [];
  const at = Math.max(number.lastIndexOf("."), number.lastIndexOf(","));
  const digits = (part: string) => part.replace(/\D/g, "");
  const [whole, rest] = [digits(number.slice(0, at + 1)), number.slice(at + 1)];
  const isRepeated = number.indexOf(number[at]) < at;
  // "1,500", but neither "0,500" nor "1500,250"
  const isGroup = number[at] !== separators(mask).decimal && /^[1-9]\d{0,2}[.,]\d{3}$/.test(number);
  const plain = at < 0 || isRepeated || isGroup ? whole + rest : `${whole}.${rest}`;
  return plain && text.trim().startsWith("-") ? `-${plain}` : plain;
}

export const readAmount = (text: string, mask: AmountMask): number => Number(plainAmount(text, mask));
