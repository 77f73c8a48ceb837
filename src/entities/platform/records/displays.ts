/** What views show of a record. */
export interface Display {
  _import(form: object): void;
}

/** The display classes by type, which is `kits.alias`. Records find them here, since those classes build records. */
export const displays: Record<string, new () => Display> = {};

/** The display form that the type has, filled from any form of a record. */
export function display(type: string, form: object, marks: object = {}): Display {
  const shown = new displays[type]();
  shown._import(form);
  return Object.assign(shown, marks);
}
