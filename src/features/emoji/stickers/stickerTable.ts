/** Pairs of emoji for which there is a combined sticker. Used by sites that configure no larger table. */
const DATE = "20201001";
const FACES = ["1f600", "1f602", "1f60d", "1f60e", "1f614", "1f62d", "1f92f", "1f970", "1f973", "1f97a"];
const THINGS = ["2615", "1f525", "1f339", "1f381", "1f382", "1f30e", "1f31f", "1f431", "1f436", "2764-fe0f"];

/** The date is the name of the picture's folder. */
export type Pair = readonly [left: string, right: string, date: string];

export const PAIRS = FACES.flatMap((left) => THINGS.map((right): Pair => [left, right, DATE]));
