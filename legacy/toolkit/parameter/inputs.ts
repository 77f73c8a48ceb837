/** Renders the form fields. The code in `live/` finds them by their attribute `pid`. */
import { boolnum } from "../../lib/index";
import { icon } from "../dialog";
import { Markup, markup } from "../markup";
import { toInputDay } from "./days";
import type { Parameter } from "./model";
import { treeInput } from "./treeInput";

const RADII = { 1000: 1, 5000: 5, 10000: 10, 20000: 20, 50000: 50, 100000: 100, 500000: 500 };
/** Further choices are hidden behind a button. */
const MAX_VISIBLE_CHOICES = 5;

/** Falls back to the choice itself if it has no label. */
export const labelOf = (parameter: Parameter, choice: unknown): any => parameter.labelByValue(choice) ?? choice;

/** The text in the input of a drop-down list. */
export function textOf(parameter: Parameter, choice: unknown): string {
  const label = labelOf(parameter, choice);
  return String((parameter.labelToInput ? parameter.labelToInput(label) : label) ?? "");
}

const pid = ({ id }: Parameter) => markup`pid="${id}"`;
const common = ({ name, placeholder, disabled }: Parameter) =>
  markup`aria-label="${name || placeholder}" placeholder="${placeholder}" ${disabled && "disabled"}`;
const maskOf = (parameter: Parameter) => markup`data-inputmask="${parameter.mask(true)}"`;

/** An input of the given type, with the class "input". */
const field = (parameter: Parameter, type: string, marker: string, value: unknown, more?: Markup) =>
  markup`<input type="${type}" class="${parameter.type} input" elementsid="${marker}" ${pid(parameter)} ${common(parameter)} ${more} value="${value}">`;

export function checkbox(parameter: Parameter, isInactive = parameter.disabled): Markup {
  const id = `checkbox_${parameter.id}`;
  return markup`<input type="checkbox" class="checkbox nolabel boolean" id="${id}" elementsid="${parameter.id}" ${pid(parameter)} aria-label="${parameter.name}" ${isInactive && "disabled"} ${boolnum(parameter.value) && "checked"}><label for="${id}"></label>`;
}

export function operatorInput({ operatorSelect, operator }: Parameter): Markup {
  if (!operatorSelect) return markup``;
  const options = operatorSelect.map(
    ({ id, name }) => markup`<option value="${id}" ${id === operator && "selected"}>${name}</option>`,
  );
  return markup`<div class="operator"><select class="operatorselect">${options}</select></div>`;
}

function location(parameter: Parameter): Markup {
  const { using, place, radius } = parameter.value;
  const id = `checkbox_${parameter.id}_location`;
  const options = Object.entries(RADII).map(
    ([metres, miles]) =>
      markup`<option value="${metres}" ${Number(metres) === Number(radius) && "selected"}>${miles} mi</option>`,
  );
  const cells = [
    markup`<div class="locationInputUse"><input type="checkbox" class="checkbox nolabel" elementsid="locationInputUse" id="${id}" aria-label="${parameter.name}" ${using && "checked"}><label for="${id}"></label></div>`,
    markup`<div class="locationInput place"><input type="text" elementsid="locationInputPlace" notmasked placeholder="Name Of Place" value="${place}" ${!using && "disabled"}></div>`,
    markup`<div class="locationInput radius"><select aria-label="Radius" ${!using && "disabled"}>${options}</select></div>`,
  ];
  return markup`<div class="locationInputWrapper ${!using && "notused"}" ${pid(parameter)}><div class="table locationInputs">${cells}</div><div class="mapwr"><div class="map"></div><div class="mapbwoverlay"></div></div></div>`;
}

function choiceList(parameter: Parameter): Markup {
  const { defaultValuesTemplate, defaultValueTemplate, defaultValue, type, value } = parameter;
  if (defaultValuesTemplate) return new Markup(defaultValuesTemplate(parameter));
  const selected = new Set(
    type === "valuesmultibig" ? value.map((choice: unknown) => String(choice).toUpperCase()) : [],
  );
  const entry = (choice: unknown, content: unknown) =>
    markup`<div class="vc_value" role="button" tabindex="0" value="${choice}">${content}</div>`;
  const entries = parameter.possibleValues
    .filter((choice) => !selected.has(String(choice).toUpperCase()))
    .map((choice) => {
      const label = labelOf(parameter, choice);
      return entry(choice, defaultValueTemplate ? new Markup(defaultValueTemplate(label, choice, parameter)) : label);
    });
  return markup`${defaultValue === undefined && entry("", "\u00A0")}${entries}`;
}

function dropDown(parameter: Parameter): Markup {
  const { type, disabled, autoSearch, format, value } = parameter;
  const isMultiple = type === "valuesmultibig";
  const isInactive = disabled || (type === "values" && !autoSearch);
  const inner = markup`<input type="text" elementsid="vs_input" aria-label="${parameter.name || parameter.placeholder}" placeholder="${parameter.placeholder}" autocomplete="off" value="${!isMultiple && textOf(parameter, value)}" ${isInactive && "disabled"}>`;
  const row = [
    markup`<div class="vc_inputWrapper ${isInactive && "vc_inputWrapperClick"}">${inner}${isInactive && markup`<div class="displaceholder"></div>`}</div>`,
    markup`<button type="button" class="vc_iconWrapper" aria-label="${parameter.name || parameter.placeholder}" ${disabled && "disabled"}><span class="vc_iconSpinWrapper">${icon("fas fa-caret-down")}</span></button>`,
  ];
  const box = (attributes?: Markup) =>
    markup`<div class="vc_valuecustom tvfocusedopacity" ${attributes}><div class="vc_textInput table">${format.right ? row.toReversed() : row}</div><div class="vc_selectInput customscroll">${choiceList(parameter)}</div></div>`;
  if (!isMultiple) return box(pid(parameter));
  const chosen = value.map(
    (choice: unknown) =>
      markup`<div class="vc_selected_value table" value="${choice}"><button type="button" class="vc_selected_value_icon" aria-label="Remove" ${disabled && "disabled"}>${icon("fas fa-times")}</button><div class="vc_selected_value_value">${labelOf(parameter, choice)}</div></div>`,
  );
  return markup`<div class="vc_valuecustom_multibig" ${pid(parameter)}>${box()}<div class="vc_selected_values">${chosen}</div>${value.length > 1 && operatorInput(parameter)}</div>`;
}

function category(parameter: Parameter): Markup {
  const found = parameter.app?.store?.categories.find(parameter.value || "0");
  return found?.canCreateItem()
    ? markup`<button type="button" class="editCategoryPath" ${pid(parameter)} parent="${found.parent?.path}">${new Markup(found.htmlpath())}</button>`
    : markup`<button type="button" class="selectCategoryPath" ${pid(parameter)}>Select Category</button>`;
}

function choices(parameter: Parameter): Markup {
  const { valueTemplate } = parameter.options;
  const entries = parameter.possibleValues.map((choice, i) => {
    const id = `checkbox_${parameter.id}_${choice}`;
    const label = parameter.possibleValuesLabels[i] || choice;
    const content = valueTemplate ? new Markup(valueTemplate(choice, label)) : label;
    return markup`<div class="vm_value"><input type="checkbox" class="checkbox nolabel valuesmulti" elementsid="${id}" id="${id}" val="${choice}" ${parameter.value.includes(choice) && "checked"} ${parameter.disabled && "disabled"}><label for="${id}">${content}</label></div>`;
  });
  const hide = markup`<button type="button" class="vm_hideMore">Hide</button>`;
  const hiddenEntries = entries.splice(MAX_VISIBLE_CHOICES);
  const more =
    hiddenEntries.length > 0 &&
    markup`<button type="button" class="vm_showMore">Show More</button><div class="vm_hidden">${hide}${hiddenEntries}${hide}</div>`;
  return markup`<div class="vm_valuesmulti" ${pid(parameter)}>${entries}${more}</div>`;
}

export const coins = ({ app, currency }: Parameter, amount: unknown) => app?.store?.cash.toBTC(amount, currency!, true);

function cash(parameter: Parameter): Markup {
  const { id, currency, value } = parameter;
  const converted =
    currency &&
    markup`<div class="convertCashWrapper"><div class="convertValue">${coins(parameter, value)}</div></div>`;
  return markup`<div class="cashWrapper" pid="${id}"><div class="inputCashWrapper"><input type="text" inputmode="decimal" class="cash input" elementsid="input_cash" ${common(parameter)} value="${parameter.render()}"></div>${converted}</div>`;
}

const BOUND_NAMES = ["From", "To"];
const boundInput = (parameter: Parameter, index: number, marker: string) =>
  markup`<input type="text" inputmode="decimal" class="${parameter.type} input" elementsid="${marker}" index="${index}" ${maskOf(parameter)} placeholder="${BOUND_NAMES[index]}" ${parameter.disabled && "disabled"} value="${parameter.value[index]}">`;

function cashRange(parameter: Parameter): Markup {
  const inputs = ["input_cashrange", "input_cashrange_2"].map(
    (marker, i) => markup`<div class="inputCashrangeWrapper">${boundInput(parameter, i, marker)}</div>`,
  );
  const converted = [0, 1].map(
    (i) =>
      markup`<div class="convertCashrangeWrapper"><div class="convertValue" index="${i}">${coins(parameter, parameter.value[i])}</div></div>`,
  );
  return markup`<div class="cashrangeWrapper" ${pid(parameter)}><div class="inputsCashrangeWrapper">${inputs}</div>${parameter.currency && markup`<div class="convertsCashrangeWrapper">${converted}</div>`}</div>`;
}

function day(parameter: Parameter, marker: string, value: string, index?: number): Markup {
  const { min, max } = parameter.options;
  const placeholder = index === undefined ? parameter.name || parameter.placeholder : BOUND_NAMES[index];
  return markup`<input type="date" class="datePicker input ${BOUND_NAMES[index!]?.toLowerCase()}" elementsid="${marker}_${parameter.id}" notmasked ${pid(parameter)} aria-label="${placeholder}" placeholder="${placeholder}" min="${toInputDay(min)}" max="${toInputDay(max)}" value="${toInputDay(value)}" ${parameter.disabled && "disabled"}>`;
}

function range(parameter: Parameter): Markup {
  const ends = BOUND_NAMES.map((name, i) => {
    const marker = `input_numberrange${name.toLowerCase()}`;
    const drawn =
      parameter.type === "daterange" ? day(parameter, marker, parameter.value[i], i) : boundInput(parameter, i, marker);
    return markup`<div class="inputNumberrangeWrapper${name}">${drawn}</div>`;
  });
  return markup`<div class="numberrangeWrapper" ${pid(parameter)}>${ends}</div>`;
}

function color(parameter: Parameter): Markup {
  const id = `colors_${parameter.id}`;
  const palette = parameter.possibleValues.map((choice) => markup`<option value="${choice}"></option>`);
  return markup`<input type="color" class="simpleColor input" elementsid="input_cashrange" notmasked ${pid(parameter)} ${common(parameter)} list="${id}" value="${parameter.value}"><datalist id="${id}">${palette}</datalist>`;
}

/** Browsers drop the first line break in a textarea, so one is added. */
const area = (parameter: Parameter) =>
  markup`<textarea class="${parameter.type}" elementsid="textarea_${parameter.id}" notmasked ${pid(parameter)} ${common(parameter)}>\n${parameter.render()}</textarea>`;

function fileSelect(parameter: Parameter): Markup {
  const { id, disabled, value } = parameter;
  return markup`${field(parameter, "text", `input_file_select_${id}`, value)}<button type="button" class="simpleColor inpButton btn_select" elementsid="button_file_select_${id}" pid="${id}_Selector" ${disabled && "disabled"}>...</button>`;
}

function number(parameter: Parameter): Markup {
  const { Step, Min, Max } = parameter.format;
  const limits = markup`step="${Step || ""}" min="${Min || ""}" max="${Max || ""}"`;
  return field(parameter, "number", `button_${parameter.id}_2`, parameter.value, limits);
}

const suggested = (parameter: Parameter) =>
  markup`<div class="vc_autosearchInput"><div class="placeholder"><div class="placeholderghost">\u00A0</div></div><div class="autosearchInputCnt">${field(parameter, "text", `input_autosearch_${parameter.id}`, parameter.render(), markup`notmasked autocomplete="off" ${maskOf(parameter)}`)}</div></div>`;

type Draw = (parameter: Parameter) => Markup;
const INPUTS = new Map<string, Draw>([
  ["location", location],
  ...["valuescustom", "values", "valuesmultibig"].map((type): [string, Draw] => [type, dropDown]),
  ["text", area],
  ["html", area],
  ["category", category],
  ["valuesmulti", choices],
  ["boolean", checkbox],
  ["cash", cash],
  ["cashrange", cashRange],
  ["numberrange", range],
  ["daterange", range],
  ["color", color],
  ["date", (p) => day(p, "input_numberrange", p.value)],
  ["phone", (p) => field(p, "text", `input_numberrange_${p.id}`, p.render(), markup`notmasked inputmode="tel"`)],
  ["password", (p) => field(p, "password", `input_numberrangepassword_${p.id}`, p.value)],
  ["label", (p) => markup`<div class="simpleColor inpLabel" elementsid="${p.id}" ${pid(p)}>${String(p.value)}</div>`],
  ["file_select", fileSelect],
  [
    "button",
    (p) =>
      markup`<button type="button" class="simpleColor inpButton" elementsid="button_${p.id}" ${pid(p)} value="${p.value}" ${p.disabled && "disabled"}>${p.text}</button>`,
  ],
  ["number", number],
]);

export function input(parameter: Parameter, isOpen?: boolean): Markup {
  const { type, uploadTemplate, upload, previewTemplate, autoSearch } = parameter;
  const takesFiles = type === "image" || type === "file";
  if (takesFiles && uploadTemplate && upload && previewTemplate) return new Markup(uploadTemplate(parameter));
  if (type === "valuesmultitree") return treeInput(parameter, isOpen);
  const draw = INPUTS.get(type) ?? (autoSearch && suggested);
  return draw
    ? draw(parameter)
    : field(parameter, "text", `button_${parameter.id}_2`, parameter.render(), maskOf(parameter));
}
