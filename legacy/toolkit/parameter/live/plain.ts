/** Fields with one control whose text, or tick, is the value. */
import { dround } from "../../../lib/index";
import { forCaller, listen } from "../../selection";
import { storedDay } from "../days";
import type { Parameter } from "../model";
import { pstranslit } from "../transliteration";
import { mark, rewrite, rewriteTyped, type Field } from "./field";

/** With the decimals that it may have, and within its limits; 0 stays, as it stands for no number. */
function allowed({ format }: Parameter, text: string): number {
  const { Precision = 0, min = -Infinity, max = Infinity } = format;
  const number = dround(Number(text) || 0, Precision);
  return number && Math.min(Math.max(number, min), max);
}

function read(parameter: Parameter, input: HTMLInputElement, isTyping: boolean): unknown {
  switch (parameter.type) {
    case "boolean":
      return input.checked ? 1 : 0;
    case "date":
      return storedDay(input.value);
    case "email":
      return input.value === "_@_._" ? "" : input.value; // an empty mask
    case "nickname":
      rewrite(input, pstranslit);
      return input.value;
    case "number":
      if (!isTyping) input.value = String(allowed(parameter, input.value));
      return input.value;
    default:
      return input.value;
  }
}

/** "(123) 456-7890", as far as there are digits. */
function phone(text: string): string {
  const [, area, start, end] = /^(\d{0,3})(\d{0,3})(\d{0,4})/.exec(text.replace(/\D/g, ""))!;
  if (!start) return area && `(${area}`;
  return `(${area}) ${start}${end && `-${end}`}`;
}

export function bindPlain(field: Field): void {
  const { parameter, block } = field;
  const [input] = block;
  if (!("value" in input)) return;
  const follow = (isTyping: boolean) => {
    if (isTyping && input.validity?.badInput) return;
    const value = read(parameter, input, isTyping);
    const isOutside = input.validity?.rangeUnderflow || input.validity?.rangeOverflow;
    mark(field, !(parameter.type === "date" && isOutside) && parameter.isValid(value));
    parameter.set(value);
  };
  if (parameter.type === "phone") rewriteTyped(input, phone);
  if (parameter.type === "color") showColor(input, parameter.value);
  listen(input, "change", () => follow(false));
  if (parameter.onType) listen(input, "keyup", () => follow(true));
  if (parameter.onFocus) listen(input, "focus", () => parameter.onFocus!(forCaller(input), parameter));
}

/** The browser's colour field takes six digits only, and is black for all else. */
function showColor(input: HTMLInputElement, color: string): void {
  const context = document.createElement("canvas").getContext("2d")!;
  context.fillStyle = color;
  input.value = context.fillStyle;
}
