/** The display forms of records. */
export interface Display {
  _import(form: object): void;
}

/**
 * The display classes by type, also known as `kits.alias`. Records look them up here, since importing them would be
 * circular.
 */
export const displays: Record<string, new () => Display> = {};

/** The display form that the type has, filled from any form of a record. */
export function display(type: string, form: object, marks: object = {}): Display {
  const shown = new displays[type]();
  shown._import(form);
  return Object.assign(shown, marks);
}
