/** Formats numbers and other values for display. */
import { convertDate } from "./dates";
import { maskValue } from "./masks";

const SUFFIXES = ["", "K", "M", "B"];

/** 1500 gives "2K", or "1.5K" with one decimal. Numbers up to `max` are not shortened. */
export function compressedNumber(value?: number | string | null, decimals?: number, max?: number): string | 0 {
  if (!value) return 0;
  const places = decimals || 0;
  const number = Number(value);
  if (Math.abs(number) < 1) return number.toFixed(places);
  let figure = number.toFixed(0);
  let step = 0;
  for (; step < SUFFIXES.length - 1 && Math.abs(Number(figure)) > (max || 999); step++) {
    const [short, whole] = [places, 0].map((count) => (Number(figure) / 1000).toFixed(count));
    figure = Number(short) === Number(whole) ? whole : short;
  }
  return figure + SUFFIXES[step];
}

const UNITS = ["Bytes", "KB", "MB", "GB", "TB", "PB", "EB", "ZB", "YB"];

export function formatBytes(bytes: number, decimals = 2): string {
  if (!bytes) return "0 Bytes";
  const unit = Math.floor(Math.log(bytes) / Math.log(1024));
  return `${Number((bytes / 1024 ** unit).toFixed(Math.max(decimals, 0)))} ${UNITS[unit]}`;
}

const RANGES = new Map([
  ["0", "0"],
  ["1", "<25%"],
  ["26", "<50%"],
  ["51", "<75%"],
  ["76", ">75%"],
]);
const INVALID_NUMBERS = ["NaN", "null", "undefined"];

const formatNumber = (value: unknown, precision: number, prefix = "") =>
  maskValue({ value: (Number(value) || 0).toFixed(precision), precision, prefix });

function yesOrNo(value: unknown, no: number): unknown {
  if (value === "yes" || Number(value) === 1) return "Yes";
  return value === "no" || Number(value) === no ? "No" : value;
}

/** Formats a value according to `kind`. */
export function vis(value: unknown, kind?: string, decimals = 0, placeholder = "&mdash;"): unknown {
  if (!kind) return value;
  if (value === undefined) return placeholder;
  switch (kind) {
    case "percent":
      return `${(Number(value) * 100).toFixed(decimals)} %`;
    case "dollars":
      return formatNumber(value, decimals, "$ ");
    case "dollarshtml":
      return formatNumber(value, decimals, "$&nbsp;");
    case "dollarslight":
      return formatNumber(value, decimals);
    case "number":
      return INVALID_NUMBERS.includes(String(value)) ? placeholder : formatNumber(value, decimals);
    case "range0-100":
      return RANGES.get(String(value));
    case "yesno":
      return value === null || Number.isNaN(value) ? "" : yesOrNo(value, 0);
    case "yesno12":
      return value ? yesOrNo(value, 2) : "";
    case "date":
      return convertDate(String(value));
    default:
      return value;
  }
}

export const pluralform = <T>(count: number | string, [one, more]: T[]): T => (Number(count) === 1 ? one : more);

export const boolToNumber = (value: unknown): 0 | 1 => (value ? 1 : 0);
export const numberToBool = (value: unknown): boolean => Boolean(value);

const TOKEN =
  /"(?:\\u[a-zA-Z0-9]{4}|\\[^u]|[^\\"])*"(?:\s*:)?|\b(?:true|false|null)\b|-?\d+(?:\.\d*)?(?:[eE][+-]?\d+)?/g;

function tokenClass(token: string): string {
  if (token.startsWith('"')) return token.endsWith(":") ? "key" : "string";
  return /true|false/.test(token) ? "boolean" : token === "null" ? "null" : "number";
}

/** Converts JSON to HTML with a class for each type of token, for syntax highlighting. */
export function syntaxHighlight(value: unknown): string {
  const json = typeof value === "string" ? value : JSON.stringify(value, undefined, 2);
  return json
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;")
    .replace(TOKEN, (token) => `<span class="${tokenClass(token)}">${token}</span>`);
}
