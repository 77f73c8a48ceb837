/** Handles simple fields, whose value is the text or the state of a single control. */
import { dround } from "../../../lib/index";
import { forCaller, listen } from "../../selection";
import { toStoredDay } from "../days";
import type { Parameter } from "../model";
import { pstranslit } from "../transliteration";
import { showValidity, rewrite, rewriteTyped, type Field } from "./field";

/** Rounds and limits the number. 0 is not changed, since it means "no number". */
function normalizeNumber({ format }: Parameter, text: string): number {
  // A format without limits gets infinite ones, which leave the number as it is.
  const { Precision = 0, min = -Infinity, max = Infinity } = format;
  const number = dround(Number(text) || 0, Precision);
  // With limits of 5 and 10, 3 becomes 5 and 12 becomes 10, but 0 is returned before the limits
  // apply.
  return number && Math.min(Math.max(number, min), max);
}

/**
 * Can also change the text in the input. A number is corrected only once typing is over: with a
 * minimum of 10, the "1" of "15" would otherwise turn into 10 at once.
 */
function read(parameter: Parameter, input: HTMLInputElement, isTyping: boolean): unknown {
  switch (parameter.type) {
    case "boolean":
      return input.checked ? 1 : 0;
    case "date":
      return toStoredDay(input.value);
    case "email":
      return input.value === "_@_._" ? "" : input.value; // an empty mask
    case "nickname":
      rewrite(input, pstranslit);
      return input.value;
    case "number":
      if (!isTyping) input.value = String(normalizeNumber(parameter, input.value));
      return input.value;
    default:
      return input.value;
  }
}

/** Formats the digits as "(123) 456-7890". */
function formatPhone(text: string): string {
  // Each group may be empty, so the pattern matches even an empty text. "12345" gives "123", "45"
  // and "", hence "(123) 45". Digits after the tenth are dropped.
  const [, area, start, end] = /^(\d{0,3})(\d{0,3})(\d{0,4})/.exec(text.replace(/\D/g, ""))!;
  if (!start) return area && `(${area}`;
  return `(${area}) ${start}${end && `-${end}`}`;
}

export function bindPlain(field: Field): void {
  const { parameter, block } = field;
  const [input] = block;
  if (!("value" in input)) return;
  const update = (isTyping: boolean) => {
    // The browser reports an unfinished entry such as "-" in a number input as an empty text,
    // which would be stored as the value.
    if (isTyping && input.validity?.badInput) return;
    const value = read(parameter, input, isTyping);
    const isOutside = input.validity?.rangeUnderflow || input.validity?.rangeOverflow;
    // An invalid value is marked but still stored. The browser's own limits count only for dates.
    showValidity(field, !(parameter.type === "date" && isOutside) && parameter.isValid(value));
    parameter.set(value);
  };
  if (parameter.type === "phone") rewriteTyped(input, formatPhone);
  if (parameter.type === "color") showColor(input, parameter.value);
  listen(input, "change", () => update(false));
  if (parameter.onType) listen(input, "keyup", () => update(true));
  if (parameter.onFocus) listen(input, "focus", () => parameter.onFocus!(forCaller(input), parameter));
}

/** Colour inputs accept only values like "#1e3df7". Other formats are converted with a canvas. */
function showColor(input: HTMLInputElement, color: string): void {
  const context = document.createElement("canvas").getContext("2d")!;
  // Reading `fillStyle` back gives an opaque colour as "#rrggbb". A text that isn't a colour is
  // ignored, so the initial "#000000" remains.
  context.fillStyle = color;
  input.value = context.fillStyle;
}
