/** A field of a form: what it holds, accepts and shows. `inputs.ts` draws it, `live/` follows what somebody does with it. */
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
  /** In lower case; records may have it in upper case. */
  type: string;
  name: string;
  id: string;
  order: number;
  require: boolean;
  options: {
    /** Gives markup: for a choice and its label, or for a node. */
    valueTemplate?(choice: any, label?: string): string;
    /** Of dates, which may be written as "20240131". */
    min?: string | Date;
    max?: string | Date;
    [ofLocationPicker: string]: unknown;
  };
  canClear: boolean;
  patterns: RegExp[];
  possibleValuesLabels: string[];
  /** Comes first, and again when `set` gets nothing. */
  defaultValue?: unknown;
  /** These four give markup. */
  defaultValuesTemplate?(parameter: Parameter): string;
  defaultValueTemplate?(label: any, choice: any, parameter: Parameter): string;
  uploadTemplate?(parameter: Parameter): string;
  previewTemplate?(record: object): string;
  /** Of the file's address in the answer of the upload server. */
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
  /** What is stored of a value. */
  calculation?(value: any): unknown;
  /** Typing counts as a change. */
  onType?: boolean;
  onFocus?(element: Elements, parameter: Parameter): void;
  description: string;
  format: Format;
  placeholder: string;
  /** Choices can be searched for; or where suggestions for a text come from. */
  autoSearch: boolean | ((text: string, parameter: Parameter, done: (suggestion?: string) => void) => void);
  html: boolean;
  operatorSelect?: { id: string; name: string }[];
  operator?: string;
  if?: unknown;
  /** On a button. */
  text?: string;
  /** What it is bound to on the page. */
  el?: Elements;
}
export type ParameterOptions = Partial<Fields> & { value?: unknown; possibleValues?: unknown[] };

const usual = () => ({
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

const UNCHECKED = ["label", "hours", "color", "date", "daterange"];
const NUMBERS = ["number", "cash"];

/** Zero counts as well. */
function isEmpty(value: unknown): boolean {
  if (Array.isArray(value)) return value.every((entry) => entry === "");
  return !value || (typeof value === "string" && Number(value) === 0);
}

/** Functions and objects of classes stay what they are. */
function copyOf(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(copyOf);
  if (!value || Object.getPrototypeOf(value) !== Object.prototype) return value;
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, copyOf(inner)]));
}

export class Parameter extends (ChoiceTree as new () => ChoiceTree & Fields) {
  constructor(options: ParameterOptions = {}) {
    super();
    const told = Object.entries(options).filter(([, value]) => value !== undefined);
    Object.assign(this, usual(), Object.fromEntries(told));
    this.id ||= makeid();
    this.type = this.type.toLowerCase();
    if (this.type.includes("range")) this.dbFunc = "fromto";
    this.value ||= this.#first();
    if (this.type === "valuesmultitree") this.preparemap();
  }

  default = (): unknown => {
    if (this.defaultValue !== undefined) return this.defaultValue;
    const { first } = typeOf(this.type);
    return first ? first() : 0;
  };

  /** A copy: changes of a list must not change what a reset brings back. */
  #first = (): unknown => copyOf(this.default());

  /** Of a range: the position, of hours: the day and "start" or "end". */
  set = (value?: unknown, index?: unknown, bound?: unknown): void => {
    if (value === undefined) this.value = this.#first();
    else if (value !== "___nochange") {
      const taken = this.calculation ? this.calculation(value) : value;
      const { take } = typeOf(this.type);
      this.value = take ? take(this.value, taken, index, bound) : taken;
    }
    this._onChange?.(this.value, this);
    this.onChange?.(this.value, this);
  };

  get = (): unknown => (this.dbConvert ? this.dbConvert(this.value) : this.value);

  /** A choice that was searched for is answered as it is stored. */
  isValid = (value: any = this.value): boolean | string => {
    const { type, require: isRequired, format, possibleValues, autoSearch } = this;
    const places = format.Precision ?? 0;
    const tested = NUMBERS.includes(type) ? dround(Number(value), places).toFixed(places) : value;
    if (UNCHECKED.includes(type)) return true;
    if (type === "html" || type === "text") return !isRequired || Boolean(tested);
    if (this.patterns.some((pattern) => String(tested).search(pattern) < 0)) return false;
    if (autoSearch && (type === "values" || type === "valuesmultibig")) {
      const known = new Set(possibleValues.map((choice) => String(choice).toUpperCase()));
      const wanted = [tested].flat().map((choice) => String(choice).toUpperCase());
      if (!wanted.join("")) return !isRequired;
      return wanted.every((choice) => known.has(choice)) && (Array.isArray(tested) || wanted[0]);
    }
    if (type === "boolean") return true;
    if (isEmpty(tested)) return !isRequired;
    if (tested === "NaN" && NUMBERS.includes(type)) return false;
    const mask = maskOf(type, format, isRequired);
    return !mask || [tested].flat().every((text) => mask.isWhole(String(text)));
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
  /** To look at only. */
  renders = { boolean: (): string => String(checkbox(this, true)) };

  /** `init`: a tree is open where something is chosen. */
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

  /** There is no service that removes a stored picture: only the list forgets it. */
  removeImage = ({ value, clbk }: { value: string; clbk?(result: object): void }): void => {
    this.set([this.value].flat().filter((name) => name !== value));
    clbk?.({});
  };
}
