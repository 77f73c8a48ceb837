/** Amounts of coins: calculated in whole units of 10^-8 coin, entered and shown as decimals. */
import { withDecimalSign } from "#shared/lib/text/format";
import { toUnits, UNITS_PER_COIN } from "#entities/platform/queue/coins";

export { toUnits, UNITS_PER_COIN };

const DECIMALS = 8;

/** Reads an amount with a point or a comma. Null for anything but a plain number above zero. */
export function parseAmount(text: string): number | null {
  const match = /^(\d*)(?:[.,](\d{0,8}))?$/.exec(text.trim());
  if (!match) return null;
  const [, whole, fraction = ""] = match;
  const units = Number(whole + fraction.padEnd(DECIMALS, "0"));
  return units > 0 && Number.isSafeInteger(units) ? units : null;
}

function toDecimals(units: number): string {
  const digits = String(units).padStart(DECIMALS + 1, "0");
  return `${digits.slice(0, -DECIMALS)}.${digits.slice(-DECIMALS)}`.replace(/\.?0+$/, "");
}

/** Without trailing zeros. */
export const formatUnits = (units: number): string => withDecimalSign(toDecimals(units));

/** Rounds a balance (in coins) for display, always down. */
export function formatNuvot(coins: number | null | undefined): string {
  const units = toUnits(coins ?? 0);
  if (units <= 0) return "0";
  const decimals = units >= UNITS_PER_COIN ? 2 : units >= UNITS_PER_COIN / 2000 ? 4 : DECIMALS;
  const step = 10 ** (DECIMALS - decimals);
  const shown = toDecimals(Math.floor(units / step) * step);
  return withDecimalSign(decimals === 2 ? Number(shown).toFixed(2) : shown);
}
