/** Formats amounts of money for the older client. */
import { escapeHtml } from "../article/clean";
import { maskValue } from "../lib/masks";

interface Format {
  precision?: number;
  prefix?: string;
  suffix?: string;
  /** Number of decimals in all, including the small ones. */
  dprecision?: number;
}

const masked = (value: unknown, precision: number, format: Format = {}) =>
  maskValue({ ...format, value: (Number(value) || 0).toFixed(precision), precision, allowNegative: false });

function coinDecimals(value: number): number {
  if (value <= 0) return 2;
  if (value < 0.0005) return 8;
  if (value < 0.1) return 4;
  return value > 1_000_000 ? 0 : 2;
}

const acoinDecimals = (value: number): number => (value < 0.001 ? 8 : value > 1_000_000 ? 0 : 2);

export const mp = {
  dollars: (value: unknown, format?: Format): string =>
    masked(value, format?.precision ?? 2, { prefix: "$&nbsp;", ...format }),
  coin: (value: unknown, format?: Format): string =>
    masked(value, format?.precision ?? coinDecimals(Number(value) || 0), format),
  /** Differs from `coin` in the number of decimals. */
  acoin: (value: unknown, format?: Format): string =>
    masked(value, format?.precision ?? acoinDecimals(Number(value) || 0), format),

  /** Shows the first decimals large and the others small. */
  coinwithsmall(value: unknown, { precision = 2, dprecision = 6, suffix = "NUVOT", ...format }: Format = {}): string {
    const [whole, decimals = ""] = (Number(value) || 0).toFixed(dprecision).split(".");
    const large = maskValue({
      ...format,
      value: `${whole}.${decimals.slice(0, precision)}`,
      precision,
      allowNegative: false,
    });
    const small = `<div class="smallvalue">${decimals.slice(precision)}</div><div class="suffix">${escapeHtml(suffix)}</div>`;
    return `<div class="table coinwithsmall"><div class="bignum">${escapeHtml(large)}</div><div class="svlwr">${small}</div></div>`;
  },
};
