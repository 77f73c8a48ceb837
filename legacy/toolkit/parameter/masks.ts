/** Input masks: which characters a field accepts, and whether a text is complete. */
import { normalizeAmount } from "../amounts";

export interface Format {
  /** The number of decimals. */
  Precision?: number;
  /** The maximum length of a text. */
  Length?: number;
  /** Attributes of a number input. */
  Min?: number;
  Max?: number;
  Step?: number;
  /** Limits to which a typed number is corrected. */
  min?: number;
  max?: number;
  /** Shows the arrow of a drop-down list on the left side. */
  right?: boolean;
}

interface Mask {
  /** Options for the page's input mask plugin. */
  options: object;
  isComplete(text: string): boolean;
  /** Removes invalid characters. */
  clean(text: string): string;
  /** Less strict than `clean`, for use while the user types. */
  filter?(text: string): string;
}

const CHARACTERS = new Map([
  ["string", "[а-яА-Яa-zA-Z0-9 ,-.&]"],
  ["nickname", "[а-яА-Яa-zA-Z0-9_]"],
  ["stringany", "[^|]"],
]);

function numericMask(digits?: number): Mask {
  const clean = (text: string) => {
    const [whole, fraction] = normalizeAmount(text).split(".");
    return fraction && digits !== 0 ? `${whole}.${fraction.slice(0, digits)}` : whole;
  };
  const filter = (text: string) => text.replace(/[^\d.,\s-]/g, "");
  const options = { alias: "numeric", nullable: true, groupSeparator: ",", autoGroup: true, digits };
  return { options, clean, filter, isComplete: (text) => clean(text) === text };
}

const email: Mask = {
  options: { alias: "email" },
  isComplete: (text) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text),
  clean: (text) => text.replace(/\s/g, ""),
};

/** Returns null for types that accept any text. */
export function maskOf(type: string, { Precision, Length }: Format, isRequired: boolean): Mask | null {
  if (type === "numberrange" || type === "cashrange") return numericMask(Precision);
  if (type === "email") return email;
  const character = CHARACTERS.get(type);
  if (!character) return null;
  const regex = `${character}{${isRequired ? 1 : 0},${Length || ""}}`;
  return {
    options: { regex },
    isComplete: (text) => new RegExp(`^${regex}$`, "u").test(text),
    clean: (text) => (text.match(new RegExp(character, "gu")) ?? []).slice(0, Length || undefined).join(""),
  };
}
