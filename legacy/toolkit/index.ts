/** The older client's widgets. */

export { dialog } from "./dialog.ts";
export { menuDialog, tooltipMobileDialog } from "./menus.ts";
export { sitemessage, successCheck } from "./messages.ts";
export { globalpreloader } from "./overlay.ts";
export { Parameter, type ParameterOptions } from "./parameter.ts";
export { SwipeParallaxNew } from "./swipe.ts";
