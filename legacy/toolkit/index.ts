/** The older client's widgets. */

export { Parameter, type ParameterOptions } from "./parameter.ts";

type Ignored = (...values: unknown[]) => void;

export const dialog: Ignored = () => {};
export const menuDialog: Ignored = () => {};
export const sitemessage: Ignored = () => {};
export const successCheck: Ignored = () => {};
export const globalpreloader: Ignored = () => {};
