/** Connects rendered form fields to their parameters, so that input changes the values. */
import { elementFrom, Markup } from "../../markup";
import { elementsOf, forCaller, type Elements } from "../../selection";
import { maskOf } from "../masks";
import type { Parameter } from "../model";
import { bindAmounts } from "./amounts";
import { bindCategory } from "./category";
import { bindChoices } from "./choices";
import { bindDays, bindHours } from "./days";
import { bindDropDown } from "./dropDown";
import { rewriteTyped, type Field } from "./field";
import { bindFiles } from "./files";
import { bindLocation } from "./location";
import { bindPlain } from "./plain";
import { bindRichText } from "./richText";
import { bindSuggestions } from "./suggestions";
import { bindTree } from "./tree";

/**
 * Finds the elements of each parameter by their `pid` attribute and hands them to the binding for
 * its type, bundled as a `Field` with the parameter and a `redraw` function. Types without an
 * entry in the map get `bindPlain`; the bindings for files and suggestions are added to it, not
 * used in its place. A redraw replaces the first element and then runs the whole binding again.
 */
const page = globalThis as { _Node?: boolean };

type Bind = (field: Field) => void;
const BINDINGS = new Map<string, Bind>([
  ["cash", bindAmounts],
  ["cashrange", bindAmounts],
  ["numberrange", bindAmounts],
  ["html", (field) => (page._Node ? bindPlain : bindRichText)(field)],
  ["valuesmultitree", bindTree],
  ["valuesmulti", bindChoices],
  ["valuescustom", bindDropDown],
  ["values", bindDropDown],
  ["valuesmultibig", bindDropDown],
  ["location", bindLocation],
  ["daterange", bindDays],
  ["hours", bindHours],
  ["category", bindCategory],
]);

function bind(parameter: Parameter, containers: HTMLElement[]): void {
  const find = (selector: string) =>
    containers.flatMap((container) => [...container.querySelectorAll<HTMLInputElement>(selector)]);
  const block = find(`[pid="${CSS.escape(parameter.id)}"]`);
  if (!block.length) return;
  const redraw = () => {
    const drawn = elementFrom(new Markup(parameter.input()));
    // Has to be read before the replacement, because a removed element loses the focus.
    const hadFocus = block[0].contains(document.activeElement);
    block[0].replaceWith(drawn);
    if (hadFocus) (drawn.matches("button") ? drawn : drawn.querySelector("button"))?.focus();
    // The new element has no handlers and `parameter.el` still refers to the old one. The lookup
    // runs again in the same containers, so the drawn markup must carry the same `pid`.
    bind(parameter, containers);
  };
  const field = { parameter, block, redraw };
  parameter.el = forCaller(block.length > 1 ? block : block[0]) as Elements;

  for (const select of block[0].querySelectorAll<HTMLSelectElement>(".operatorselect"))
    select.onchange = () => {
      // Stored before `set`, so that code run by `set` already sees the new operator.
      parameter.operator = select.value;
      parameter.set("___nochange");
    };
  const mask = maskOf(parameter.type, parameter.format, parameter.require);
  // The block can itself be the input, which `querySelectorAll` wouldn't return.
  const inputs = [block[0], ...block[0].querySelectorAll("input")];
  // The looser `filter` is preferred where a mask has one: the numeric filter leaves an unfinished
  // "12." as typed.
  if (mask)
    for (const input of inputs)
      if (input.matches("[data-inputmask]:not([notmasked])")) rewriteTyped(input, mask.filter ?? mask.clean);

  if (parameter.type === "image" || parameter.type === "file") bindFiles(field);
  if (typeof parameter.autoSearch === "function" && parameter.type === "string") bindSuggestions(field);
  (BINDINGS.get(parameter.type) ?? bindPlain)(field);
}

export function ParametersLive(parameters: (Parameter | null | undefined)[], container?: Elements): void {
  const containers = elementsOf(container);
  for (const parameter of parameters) if (parameter?.type) bind(parameter, containers);
}
