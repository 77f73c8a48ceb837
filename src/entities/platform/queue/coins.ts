/** Callers and nodes speak of decimal coins; sums are made in whole units of 10^-8 coin, which lose nothing. */
export const UNITS_PER_COIN = 100_000_000;

export const toUnits = (coins: number): number => Math.round(coins * UNITS_PER_COIN);
export const toCoins = (units: number): number => units / UNITS_PER_COIN;

export const sumUnits = (items: readonly { amount: number }[]): number =>
  items.reduce((sum, { amount }) => sum + toUnits(amount), 0);
