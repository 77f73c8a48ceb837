import { makeid } from "../../src/entities/platform/lib/random.ts";

export interface ParameterOptions {
  type?: string;
  name?: string;
  id?: string;
  value?: unknown;
  possibleValues?: unknown[];
  possibleValuesLabels?: string[];
  defaultValue?: unknown;
  placeholder?: string;
  format?: Record<string, unknown>;
  upload?: object;
  dbId?: string;
  text?: string;
}

type OnChange = (value: unknown, parameter: Parameter) => void;

/** A field of a form. */
export class Parameter {
  type = "";
  name?: string;
  id: string;
  value: unknown;
  possibleValues?: unknown[];
  possibleValuesLabels?: string[];
  defaultValue?: unknown;
  placeholder?: string;
  format?: Record<string, unknown>;
  upload?: object;
  dbId?: string;
  text?: string;
  _onChange?: OnChange;
  onChange?: OnChange;

  constructor(options: ParameterOptions) {
    Object.assign(this, options);
    this.id = options.id || makeid();
    this.type = (options.type ?? "").toLowerCase();
    this.value = options.value || null;
  }

  set = (value: unknown): void => {
    this.value = value;
    this._onChange?.(value, this);
    this.onChange?.(value, this);
  };
}
