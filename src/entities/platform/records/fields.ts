/** The fields of a record. Each is an object, so that an editing view can keep a reference to it. */
import { removeEqual } from "#entities/platform/lib/matching";

export interface Field<T> {
  v: T;
  set(value: unknown): unknown;
}

export type OnChange = (name: string, value: unknown) => void;

/** Holds the value as it is set, or as `read` converts it. */
export function plainField<T>(initial: T, read = (value: unknown) => value as T): Field<T> {
  return {
    v: initial,
    set(value) {
      this.v = read(value);
    },
  };
}

/** Holds one value, converted by `read`. A falsy value empties it. */
export function valueField<T>(
  name: string,
  empty: T,
  onChange: OnChange,
  read: (value: T | null | undefined) => T = (value) => value || empty,
) {
  return {
    v: empty,
    set(value?: T | null): true {
      this.v = read(value);
      onChange(name, this.v);
      return true;
    },
    get() {
      return this.v;
    },
  };
}

export const textField = (name: string, onChange: OnChange) => valueField<string>(name, "", onChange);

/** `set` takes a list, or an element to add. A falsy value empties it. Refuses more than `limit` elements. */
export function listField<T>(name: string, onChange: OnChange, limit = Infinity) {
  return {
    v: [] as T[],
    set(value: T | T[] | null | undefined): boolean {
      const list = Array.isArray(value) ? [...value] : value ? [...this.v, value] : [];
      if (list.length > limit) return false;
      this.v = list;
      onChange(name, this.v);
      return true;
    },
    remove(item?: T): void {
      if (item === undefined) this.v = [];
      else removeEqual(this.v, item);
      onChange(name, this.v);
    },
    get(): T[] {
      return [...this.v];
    },
  };
}

/** `set` appends a list or an element. A falsy value empties the field. Empty elements are skipped. */
export function growingList<T>(name: string, onChange: OnChange) {
  return {
    v: [] as T[],
    set(value: T | T[] | null | undefined): void {
      this.v = value ? this.v.concat(value).filter(Boolean) : [];
      onChange(name, this.v);
    },
  };
}
