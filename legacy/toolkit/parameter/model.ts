/** A form field: its value, validation and settings. `inputs.ts` renders it, and `live/` handles the user's input. */
import { makeid } from "#entities/platform/lib/random";
import { Img } from "#entities/platform/records/index";
import type { Host } from "../../corvel/host";
import { dround } from "../../lib/index";
import type { Elements } from "../selection";
import type { UploadOptions } from "../upload";
import { checkbox, input, operatorInput } from "./inputs";
import { maskOf, type Format } from "./masks";
import { ChoiceTree, type TreeNode } from "./tree";
import { treeLevel, type Filters } from "./treeInput";
import { typeOf } from "./types";

type OnChange = (value: any, parameter: Parameter) => void;

interface Fields {
  /** Converted to lower case. */
  type: string;
  name: string;
  id: string;
  order: number;
  require: boolean;
  options: {
    /** Returns HTML for a choice and its label, or for a node of a tree. */
    valueTemplate?(choice: any, label?: string): string;
    /** Limits for dates, which may be written as "20240131". */
    min?: string | Date;
    max?: string | Date;
    [ofLocationPicker: string]: unknown;
  };
  canClear: boolean;
  patterns: RegExp[];
  possibleValuesLabels: string[];
  /** The initial value, which is also restored by `set` without arguments. */
  defaultValue?: unknown;
  /** These functions return HTML. */
  defaultValuesTemplate?(parameter: Parameter): string;
  defaultValueTemplate?(label: any, choice: any, parameter: Parameter): string;
  uploadTemplate?(parameter: Parameter): string;
  previewTemplate?(record: object): string;
  /** The path of the file's URL in the upload server's answer. */
  previewPath?: string;
  labelToInput?(label: any): string;
  currency?: string;
  disabled?: boolean;
  app?: Host;
  upload?: UploadOptions & { _onUpload?(reply: object): void };
  onLive?(previews: Elements, parameter: Parameter): void;
  hidden: boolean;
  groupId: unknown;
  dbId?: string;
  convert?: unknown;
  dbConvert?(value: any): unknown;
  dbType?: unknown;
  dbFunc: string;
  _onChange?: OnChange;
  onChange?: OnChange;
  /** Converts a value before it is stored. */
  calculation?(value: any): unknown;
  /** Updates the value while the user types. */
  onType?: boolean;
  onFocus?(element: Elements, parameter: Parameter): void;
  description: string;
  format: Format;
  placeholder: string;
  /** Allows searching the choices, or provides suggestions for a text. */
  autoSearch: boolean | ((text: string, parameter: Parameter, done: (suggestion?: string) => void) => void);
  html: boolean;
  operatorSelect?: { id: string; name: string }[];
  operator?: string;
  if?: unknown;
  /** The text of a button. */
  text?: string;
  /** The field's elements on the page. */
  el?: Elements;
}
export type ParameterOptions = Partial<Fields> & { value?: unknown; possibleValues?: unknown[] };

const createDefaults = () => ({
  type: "number",
  name: "",
  order: 0,
  require: false,
  options: {},
  canClear: true,
  patterns: [],
  possibleValuesLabels: [],
  hidden: false,
  groupId: 0,
  dbFunc: "equal",
  description: "",
  format: {},
  placeholder: "",
  autoSearch: false,
  html: false,
});

const NOT_VALIDATED = ["label", "hours", "color", "date", "daterange"];
const NUMBERS = ["number", "cash"];

/** Also true for zero. */
function isEmpty(value: unknown): boolean {
  if (Array.isArray(value)) return value.every((entry) => entry === "");
  return !value || (typeof value === "string" && Number(value) === 0);
}

/** Copies plain objects and lists only. */
function copyOf(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(copyOf);
  if (!value || Object.getPrototypeOf(value) !== Object.prototype) return value;
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, copyOf(inner)]));
}

export class Parameter extends (ChoiceTree as new () => ChoiceTree & Fields) {
  constructor(options: ParameterOptions = {}) {
    super();
    const defined = Object.entries(options).filter(([, value]) => value !== undefined);
    Object.assign(this, createDefaults(), Object.fromEntries(defined));
    this.id ||= makeid();
    this.type = this.type.toLowerCase();
    if (this.type.includes("range")) this.dbFunc = "fromto";
    this.value ||= this.#initialValue();
    if (this.type === "valuesmultitree") this.preparemap();
  }

  default = (): unknown => {
    if (this.defaultValue !== undefined) return this.defaultValue;
    const { initial } = typeOf(this.type);
    return initial ? initial() : 0;
  };

  /** A copy, since the value may be changed in place. */
  #initialValue = (): unknown => copyOf(this.default());

  /** For ranges, `index` is 0 or 1. For hours, it is the day, and `bound` is "start" or "end". */
  set = (value?: unknown, index?: unknown, bound?: unknown): void => {
    if (value === undefined) this.value = this.#initialValue();
    else if (value !== "___nochange") {
      const converted = this.calculation ? this.calculation(value) : value;
      const { update } = typeOf(this.type);
      this.value = update ? update(this.value, converted, index, bound) : converted;
    }
    this._onChange?.(this.value, this);
    this.onChange?.(this.value, this);
  };

  get = (): unknown => (this.dbConvert ? this.dbConvert(this.value) : this.value);

  /** For a searched choice, returns the choice as it is stored. */
  isValid = (value: any = this.value): boolean | string => {
    const { type, require: isRequired, format, possibleValues, autoSearch } = this;
    const decimals = format.Precision ?? 0;
    const normalized = NUMBERS.includes(type) ? dround(Number(value), decimals).toFixed(decimals) : value;
    if (NOT_VALIDATED.includes(type)) return true;
    if (type === "html" || type === "text") return !isRequired || Boolean(normalized);
    if (this.patterns.some((pattern) => String(normalized).search(pattern) < 0)) return false;
    if (autoSearch && (type === "values" || type === "valuesmultibig")) {
      const known = new Set(possibleValues.map((choice) => String(choice).toUpperCase()));
      const choices = [normalized].flat().map((choice) => String(choice).toUpperCase());
      if (!choices.join("")) return !isRequired;
      return choices.every((choice) => known.has(choice)) && (Array.isArray(normalized) || choices[0]);
    }
    if (type === "boolean") return true;
    if (isEmpty(normalized)) return !isRequired;
    if (normalized === "NaN" && NUMBERS.includes(type)) return false;
    const mask = maskOf(type, format, isRequired);
    return !mask || [normalized].flat().every((text) => mask.isComplete(String(text)));
  };

  mask = (tohtml?: boolean): object | string | undefined => {
    const mask = maskOf(this.type, this.format, this.require);
    if (!mask) return tohtml ? "" : undefined;
    const options = {
      rightAlign: false,
      autoUnmask: true,
      showMaskOnHover: false,
      showMaskOnFocus: false,
      clearMaskOnLostFocus: true,
      ...mask.options,
    };
    return tohtml ? JSON.stringify(options).slice(1, -1).replaceAll('"', "'") : options;
  };

  labelByValue = (value: unknown): any => {
    const position = this.possibleValues.indexOf(value);
    return position < 0 ? value : this.possibleValuesLabels[position];
  };

  render = (_clear?: boolean, index?: number): any => {
    if (this.type === "boolean") return this.renders.boolean();
    if (this.type === "category") return this.app?.store?.categories.find(this.value || "0")?.htmlpath() ?? "";
    return Array.isArray(this.value) && index !== undefined ? (this.value[index] ?? "") : this.value;
  };
  /** A read-only version of the field. */
  renders = { boolean: (): string => String(checkbox(this, true)) };

  /** `init` opens the groups of a tree that contain selected choices. */
  input = (options?: { init?: boolean }): string => String(input(this, options?.init));
  renderLevel = (values?: TreeNode[], level?: number, filters?: Filters): string =>
    String(treeLevel(this, values, level, filters));
  operatorInput = (): string => String(operatorInput(this));

  openGallery = (details?: object): void => {
    const essense = this.upload?.data?.essense;
    const images = this.value.map((name: string) => new Img({ type: essense as never, name, app: this.app }));
    const essenseData = { ...details, images, essense, size: "full", smallSize: "thumbnail", edit: true };
    this.app?.nav.api.load({ open: true, id: "imageGallery", inWnd: true, essenseData });
  };

  /** Only removes the name from the list. No service deletes stored pictures. */
  removeImage = ({ value, clbk }: { value: string; clbk?(result: object): void }): void => {
    this.set([this.value].flat().filter((name) => name !== value));
    clbk?.({});
  };
}
