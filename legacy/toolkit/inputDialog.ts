/** A dialog with form fields. Captions, labels and additional content are HTML; all other texts are escaped. */
import { readAmount, roundAmount, formatAmount, type AmountMask } from "./amounts";
import { dialog, icon, type Dialog, type DialogOptions } from "./dialog";
import { elementFrom, Markup, markup } from "./markup";
import { elementsOf, forCaller, listen } from "./selection";
import { initUpload, type UploadFile } from "./upload";

interface Field {
  label?: string;
  placeholder?: string;
  defValue?: unknown;
  /** If any field has an id, the result is an object instead of a list. */
  id?: string;
  type?: string;
  /** The rule for the page's form validation. */
  validate?: string;
  allowNull?: boolean;
  /** Marks an amount of money. */
  dollars?: boolean;
  percent?: boolean;
  /** Converts the formatted amount before it is displayed. */
  convertIn?(formatted: string): string;
  slider?: { min: number; max: number; step?: number };
  /** Uses a multi-line input. */
  text?: boolean;
  checkbox?: boolean;
  select?: { values: { v: unknown; l: unknown }[]; default?: unknown };
  upload?: boolean | { ext?: string[] };
  /** Asks for a duration. */
  time?: boolean;
  default?: Partial<Record<Unit, number>>;
  onchange?(value: any, dialog: Dialog): void;
}

export interface InputDialogOptions extends Omit<DialogOptions, "success" | "clbk"> {
  caption?: string;
  values: Field[];
  additional?: string;
  alert?: string;
  mmoneyparam?: AmountMask;
  percentparam?: AmountMask;
  precision?: number;
  /** The dialog stays open unless this returns true or undefined. */
  success(values: any): unknown;
  clbk?(): void;
}

type Unit = keyof typeof UNITS;
const UNITS = { d: "Days", h: "Hours", m: "Minutes", s: "Seconds" };
const PICTURE_EXTENSIONS = ["png", "jpeg", "jpg"];

const page = globalThis as {
  Validation?: new (form: unknown, success: () => void) => { validation(isManual: true): boolean };
};

const maskOf = ({ percent, dollars }: Field, { mmoneyparam, percentparam }: InputDialogOptions) =>
  percent ? percentparam : dollars ? mmoneyparam : undefined;

/** Without a format, the amount is not changed. */
function formatFieldAmount(amount: number, field: Field, options: InputDialogOptions): string {
  const mask = maskOf(field, options);
  const isPlain = !field.dollars && !field.percent;
  const text = mask ? formatAmount(amount, mask) : isPlain ? amount.toFixed(options.precision ?? 0) : String(amount);
  return field.convertIn ? field.convertIn(text) : text;
}

function control(field: Field, index: number): Markup {
  const { label = "", placeholder = "", defValue, type = "text", validate = "name", allowNull } = field;
  const attributes = markup`id="value${index}" index="${index}"`;
  const kind = field.percent ? "percent" : field.dollars ? "dollars" : "";
  if (field.checkbox) {
    const isTicked = [true, 1, "1"].includes(defValue as string);
    return markup`<input type="checkbox" class="checkbox" ${attributes} ${isTicked && "checked"}><label for="value${index}">${new Markup(label)}</label>`;
  }
  if (field.text)
    return markup`<textarea ${attributes} elementsid="textarea_${index}" class="${kind}" placeholder="${placeholder || label}">\n${defValue || ""}</textarea>`;
  if (field.upload)
    return markup`<div class="upload" index="${index}">${new Markup(placeholder)}</div><div class="uploaded"></div>`;
  if (field.select) {
    const { values, default: chosen } = field.select;
    const options = values.map(
      ({ v, l }) => markup`<option value="${v}" ${String(v) === String(chosen) && "selected"}>${l}</option>`,
    );
    return markup`<select ${attributes}>${options}</select>`;
  }
  return markup`<input type="${type}" ${attributes} class="${kind}" placeholder="${placeholder}" data-validate="${validate}" ${allowNull ? markup`allow-null="true"` : "required"}>`;
}

function draw(field: Field, index: number, options: InputDialogOptions): Markup {
  if (field.time) {
    const inputs = Object.entries(UNITS).map(
      ([unit, name]) =>
        markup`<label>${name}<input type="number" min="0" unit="${unit}" value="${field.default?.[unit as Unit]}"></label>`,
    );
    return markup`<div class="timeselector" index="${index}">${inputs}</div>`;
  }
  const { slider, checkbox, label = "" } = field;
  const step = slider?.step ?? 10 ** -(maskOf(field, options)?.precision ?? options.precision ?? 0);
  const sliderMarkup =
    slider &&
    markup`<div class="sliderWrapper" index="${index}"><div class="sliderTableWrapper"><div class="min">${formatFieldAmount(slider.min, field, options)}</div><div class="sliderc"><input type="range" class="slider" min="${slider.min}" max="${slider.max}" step="${step}" aria-label="${label}"></div><div class="max">${formatFieldAmount(slider.max, field, options)}</div></div></div>`;
  return markup`<div class="value ${slider && "hasslider"}">${!checkbox && markup`<label class="label" for="value${index}">${new Markup(label)}</label>`}<div class="v">${control(field, index)}</div>${sliderMarkup}</div>`;
}

/** Keeps the input and the slider in sync. Returns a function that reads the displayed amount. */
function bindAmount(
  input: HTMLInputElement,
  track: HTMLInputElement | null,
  field: Field,
  options: InputDialogOptions,
) {
  const { slider, defValue } = field;
  const mask = maskOf(field, options);
  let amount = 0;
  let text = "";
  const show = (newAmount: number) => {
    const allowed = slider ? Math.min(Math.max(newAmount, slider.min), slider.max) : newAmount;
    amount = mask ? roundAmount(allowed, mask) : allowed;
    text = formatFieldAmount(amount, field, options);
    input.value = text;
    if (track) track.value = String(amount);
  };
  const read = () => (input.value === text ? amount : readAmount(input.value, mask ?? {}));
  if (Number(defValue)) show(Number(defValue));
  else if (track) track.value = "0";
  listen(input, "change", () => {
    if (input.value || track) show(read());
  });
  track?.addEventListener("input", () => show(track.valueAsNumber));
  return read;
}

function bindUpload(field: Field, el: HTMLElement, self: Dialog): () => UploadFile | undefined {
  let uploaded: UploadFile | undefined;
  const statusElement = el.nextElementSibling!;
  const { ext = PICTURE_EXTENSIONS } = Object(field.upload) as { ext?: string[] };
  const action = (file: UploadFile, done: () => void) => {
    uploaded = file;
    statusElement.replaceChildren(file.file.name, elementFrom(icon("fas fa-check")));
    done();
    field.onchange?.(file, self);
  };
  initUpload({
    el,
    ext,
    action,
    onError: (_code, _file, message) => statusElement.replaceChildren(String(message)),
  });
  return () => uploaded;
}

/** Connects a field with its elements. Returns a function that reads its value. */
function bindField(
  field: Field,
  index: number,
  form: HTMLElement,
  self: Dialog,
  options: InputDialogOptions,
): () => unknown {
  const find = <T extends HTMLElement = HTMLInputElement>(selector: string) =>
    form.querySelector<T>(selector.replace("@", `[index="${index}"]`));
  if (field.time) {
    const inputs = [...find(".timeselector@")!.querySelectorAll("input")];
    return () => Object.fromEntries(inputs.map((input) => [input.getAttribute("unit"), Number(input.value)]));
  }
  if (field.upload) return bindUpload(field, find(".upload@")!, self);
  const input = find(".v > @")!;
  if (field.checkbox) {
    listen(input, "change", () => field.onchange?.(input.checked, self));
    return () => input.checked;
  }
  if (field.text)
    input.addEventListener("keyup", () => {
      if (input.scrollTop > 0) input.style.height = `${input.scrollHeight + 10}px`;
    });
  if (field.text || field.select) return () => input.value;
  if (field.dollars || field.percent || field.slider) {
    const read = bindAmount(input, find(".sliderWrapper@ .slider"), field, options);
    return field.dollars || field.percent ? read : () => input.value;
  }
  const { defValue } = field;
  input.value =
    typeof defValue === "number" && defValue ? defValue.toFixed(options.precision ?? 0) : String(defValue || "");
  return () => input.value;
}

/** Returns a function that checks all fields, and shows which one is wrong. */
function createCheck(form: HTMLElement): () => boolean {
  if (page.Validation) {
    const validation = new page.Validation(forCaller(form), () => {});
    return () => validation.validation(true);
  }
  return () => {
    const wrong = [...form.querySelectorAll<HTMLInputElement>(".values [index], .values [unit]")].find(
      (input) => input.checkValidity?.() === false,
    );
    form.querySelector<HTMLElement>(".alert")!.hidden = !wrong;
    wrong?.focus();
    return !wrong;
  };
}

export function inputDialogNew(options: InputDialogOptions): Dialog {
  const { caption, values: fields, additional, alert = "Please enter values", class: names = "" } = options;
  const readers: (() => unknown)[] = [];
  let isValid = () => true;

  function success(): boolean {
    if (!isValid()) return false;
    const values = readers.map((read) => read());
    const keys = fields.map(({ id, time, upload }, index) => (time || upload ? index : (id ?? index)));
    const hasNames = fields.some(({ id }) => id);
    const answer = options.success(hasNames ? Object.fromEntries(values.map((value, i) => [keys[i], value])) : values);
    return answer === undefined || answer === true;
  }

  const parts = [
    markup`<div class="caption">${new Markup(caption)}</div>`,
    markup`<div class="values">${fields.map((field, index) => draw(field, index, options))}</div>`,
    new Markup(additional),
    markup`<div class="alert" role="alert" hidden>${alert}</div>`,
  ];
  return dialog({
    ...options,
    html: String(markup`${parts}`),
    class: `${names} input`.trim(),
    wrap: true,
    success,
    clbk(element, self) {
      const [form] = elementsOf(element);
      isValid = createCheck(form);
      for (const [index, field] of fields.entries()) readers.push(bindField(field, index, form, self, options));
      form.querySelector<HTMLElement>(".values [index]")?.focus();
      options.clbk?.();
    },
  });
}
