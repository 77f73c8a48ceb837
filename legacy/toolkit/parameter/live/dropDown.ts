/** Handles drop-down lists, with optional search. */
import { listen } from "../../selection";
import { labelOf, textOf } from "../inputs";
import { choiceOf, showValidity, type Field } from "./field";

const SEARCH_DELAY_MS = 200;
const CHECK_DELAY_MS = 150;

const page = globalThis as { cordova?: unknown; plugins?: { actionsheet?: unknown } };

export function bindDropDown(field: Field): void {
  const { parameter, block, redraw } = field;
  const { type, autoSearch, possibleValues, app } = parameter;
  if (parameter.disabled) return;
  const isMultiple = type === "valuesmultibig";
  const box = isMultiple ? block[0].querySelector<HTMLElement>(".vc_valuecustom")! : block[0];
  const input = box.querySelector<HTMLInputElement>(".vc_inputWrapper input")!;
  const list = box.querySelector(".vc_selectInput")!;
  const entries = [...list.querySelectorAll(".vc_value")];
  let listeners = new AbortController();
  /** The input's text before it was cleared for a search. */
  let clearedText = "";
  /** Set when the field is rendered again. Removing the old input can cause another "change" event. */
  let isReplaced = false;

  const isOpen = () => box.classList.contains("opened");
  function restore(): void {
    if (clearedText && !input.value) input.value = clearedText;
    clearedText = "";
  }
  function close(): void {
    restore();
    box.classList.remove("opened");
    listeners.abort();
  }
  function open(): void {
    listeners.abort();
    listeners = new AbortController();
    const { signal } = listeners;
    for (const entry of entries) entry.classList.remove("hidden");
    box.classList.add("opened");
    list.scrollTop = 0;
    const closeOutside = ({ target }: Event) => block[0].contains(target as Node) || close();
    document.addEventListener("click", closeOutside, { signal });
    addEventListener("scroll", close, { signal });
  }
  function toggle(): void {
    if (isOpen()) return close();
    open();
    if (!autoSearch) return;
    const startSearch = () => {
      if (!isOpen()) return;
      input.focus({ preventScroll: true });
      clearedText = input.value;
      input.value = "";
    };
    setTimeout(startSearch, SEARCH_DELAY_MS);
  }

  function choose(choice: unknown): void {
    clearedText = "";
    input.value = String(choice);
    input.dispatchEvent(new Event("change", { bubbles: true }));
    close();
  }
  function openPhoneMenu(): void {
    const answer = app!.mobile!.menu!(possibleValues.map((choice) => labelOf(parameter, choice)));
    answer.then(
      (index) => index in possibleValues && choose(possibleValues[index]),
      (error: unknown) => console.warn("[parameter] nothing chosen:", error),
    );
  }

  /** Replaces a text that is no valid choice. */
  function replaceUnknown(text: string): void {
    if (input.value !== text || document.activeElement === input) return;
    const { require: isRequired, defaultValue, value } = parameter;
    if (isRequired && defaultValue !== undefined) choose(defaultValue);
    else input.value = isMultiple ? "" : textOf(parameter, value);
  }
  /** The choice that the text stands for: its value, or the label that the input shows. Any other text is returned. */
  function choiceFor(text: string): unknown {
    if (possibleValues.map(String).includes(text)) return choiceOf(possibleValues, text);
    return possibleValues.find((choice) => textOf(parameter, choice) === text) ?? text;
  }

  function applyInput(): void {
    if (isReplaced) return;
    const text = input.value;
    let value = choiceFor(text);
    if (autoSearch && value !== "") {
      const answer = parameter.isValid(value);
      if (answer === false) return void setTimeout(replaceUnknown, CHECK_DELAY_MS, text);
      if (typeof answer === "string") value = answer;
    }
    if (isMultiple && value === "") return;
    parameter.set(value);
    showValidity(field, true);
    if (isMultiple || parameter.labelToInput) {
      isReplaced = true;
      close();
      redraw();
    } else input.value = textOf(parameter, parameter.value);
  }

  function matchesInput(entry: Element): boolean {
    const query = input.value.toLowerCase();
    return [entry.getAttribute("value")!, entry.textContent].some((text) => text.toLowerCase().includes(query));
  }
  function search({ key }: KeyboardEvent): void {
    if (["Enter", "Escape", "Tab", "Shift"].includes(key)) return;
    if (!isOpen()) open();
    for (const entry of entries) entry.classList.toggle("hidden", !matchesInput(entry));
  }

  if (type === "values" && !autoSearch) {
    const hasMenu = page.cordova && page.plugins?.actionsheet && app?.mobile?.menu;
    box.querySelector(".vc_textInput")!.addEventListener("click", hasMenu ? openPhoneMenu : toggle);
  } else box.querySelector(".vc_iconWrapper")!.addEventListener("click", toggle);
  list.addEventListener("click", ({ target }) => {
    const entry = (target as Element).closest(".vc_value");
    if (entry) choose(entry.getAttribute("value"));
  });
  box.addEventListener("keydown", (event) => {
    const { key, target } = event;
    if (key === "Escape" && isOpen()) close();
    else if (key === "Enter" && (target as Element).matches(".vc_value")) (target as HTMLElement).click();
    else if (key === "Enter" && target === input && autoSearch) {
      if (input.value) choose(entries.find(matchesInput)?.getAttribute("value") ?? input.value.toLowerCase());
      else close();
    } else return;
    event.stopPropagation();
    event.preventDefault();
  });
  listen(input, "focus", () => input.select());
  listen(input, "blur", restore);
  listen(input, "change", applyInput);
  if (autoSearch) listen(input, "keyup", (event) => search(event as KeyboardEvent));
  if (parameter.onType) listen(input, "keyup", applyInput);

  for (const icon of block[0].querySelectorAll(".vc_selected_value_icon"))
    icon.addEventListener("click", () => {
      parameter.set(choiceOf(parameter.value, icon.closest(".vc_selected_value")!.getAttribute("value")));
      redraw();
    });
}
