/** The older client's widgets. */

export { Parameter, type ParameterOptions } from "./parameter.ts";
export { SwipeParallaxNew } from "./swipe.ts";

type Ignored = (...values: unknown[]) => void;

/** One that is not shown has no `destroy`. */
export const dialog: (...values: unknown[]) => { destroy?(): void } = () => ({});
export const menuDialog: Ignored = () => {};
export const sitemessage: Ignored = () => {};
export const successCheck: Ignored = () => {};
export const globalpreloader: Ignored = () => {};
