/** Which characters a field takes, and which texts are whole. */
import { plainAmount } from "../amounts";

export interface Format {
  /** Decimals. */
  Precision?: number;
  /** Of texts. */
  Length?: number;
  /** Written on the input of a number. */
  Min?: number;
  Max?: number;
  Step?: number;
  /** What is typed is pulled to these. */
  min?: number;
  max?: number;
  /** The caret of a drop-down stands before its input. */
  right?: boolean;
}

interface Mask {
  /** For the page's input-mask plugin. */
  options: object;
  isWhole(text: string): boolean;
  /** Drops what doesn't fit. */
  clean(text: string): string;
  /** The same while it is being typed, if more fits then. */
  filter?(text: string): string;
}

const CHARACTERS = new Map([
  ["string", "[а-яА-Яa-zA-Z0-9 ,-.&]"],
  ["nickname", "[а-яА-Яa-zA-Z0-9_]"],
  ["stringany", "[^|]"],
]);

function numeric(digits?: number): Mask {
  const clean = (text: string) => {
    const [whole, fraction] = plainAmount(text).split(".");
    return fraction && digits !== 0 ? `${whole}.${fraction.slice(0, digits)}` : whole;
  };
  const filter = (text: string) => text.replace(/[^\d.,\s-]/g, "");
  const options = { alias: "numeric", nullable: true, groupSeparator: ",", autoGroup: true, digits };
  return { options, clean, filter, isWhole: (text) => clean(text) === text };
}

const email: Mask = {
  options: { alias: "email" },
  isWhole: (text) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text),
  clean: (text) => text.replace(/\s/g, ""),
};

/** Nothing for types that take every text. */
export function maskOf(type: string, { Precision, Length }: Format, isRequired: boolean): Mask | null {
  if (type === "numberrange" || type === "cashrange") return numeric(Precision);
  if (type === "email") return email;
  const character = CHARACTERS.get(type);
  if (!character) return null;
  const regex = `${character}{${isRequired ? 1 : 0},${Length || ""}}`;
  return {
    options: { regex },
    isWhole: (text) => new RegExp(`^${regex}$`, "u").test(text),
    clean: (text) => (text.match(new RegExp(character, "gu")) ?? []).slice(0, Length || undefined).join(""),
  };
}
