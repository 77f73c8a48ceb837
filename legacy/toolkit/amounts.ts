/** Formats and parses amounts in form fields, with configurable separators, prefixes and suffixes. */
import { maskValue } from "../lib/masks";

export type AmountMask = Omit<Parameters<typeof maskValue>[0], "value">;

/** The two separators always differ, so that a formatted amount can be parsed again. */
const separators = ({ decimal, thousands }: AmountMask) => ({
  decimal: decimal || ".",
  thousands: thousands || (decimal === "," ? "." : ","),
});

export const roundAmount = (amount: number, { precision, allowNegative = true }: AmountMask): number =>
  Number((allowNegative ? amount : Math.abs(amount)).toFixed(precision ?? 0));

/** `maskValue` needs a number with exactly `precision` decimals. */
export const formatAmount = (amount: number, mask: AmountMask): string =>
  maskValue({ ...mask, ...separators(mask), value: amount.toFixed(mask.precision ?? 0) });

/**
 * Converts typed text to a plain number such as "-1234.5", or to an empty text if it has no digits. Users may type a dot or a
 * comma before the decimals, regardless of the field's format. So the last separator is the decimal one, unless it can only
 * separate thousands.
 */
export function normalizeAmount(text: string, mask: AmountMask = {}): string {
  const withoutPrefix = text.replace("-", "").replace(mask.prefix ?? "", "");
  const [number = ""] = /[\d.,]*\d/.exec(withoutPrefix.replace(/[\s'’]/g, "")) ?? [];
  const separatorIndex = Math.max(number.lastIndexOf("."), number.lastIndexOf(","));
  const digits = (part: string) => part.replace(/\D/g, "");
  const [whole, decimals] = [digits(number.slice(0, separatorIndex + 1)), number.slice(separatorIndex + 1)];
  const isRepeated = number.indexOf(number[separatorIndex]) < separatorIndex;
  // "1,500" has a thousands separator, but "0,500" and "1500,250" have decimals
  const isGroup = number[separatorIndex] !== separators(mask).decimal && /^[1-9]\d{0,2}[.,]\d{3}$/.test(number);
  const plain = separatorIndex < 0 || isRepeated || isGroup ? whole + decimals : `${whole}.${decimals}`;
  return plain && text.trim().startsWith("-") ? `-${plain}` : plain;
}

export const readAmount = (text: string, mask: AmountMask): number => Number(normalizeAmount(text, mask));
