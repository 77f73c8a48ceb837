/** The older client's widgets. */

export { Caption } from "./caption.ts";
export { carousel } from "./carousel.ts";
export { Circles, randVal } from "./circles.ts";
export { copycleartext, copyText } from "./clipboard.ts";
export { dialog } from "./dialog.ts";
export { inputDialogNew } from "./inputDialog.ts";
export { after, append, before, ecaretPosition, html, prepend, replaceWith } from "./insertion.ts";
export { inView } from "./inView.ts";
export { LoadingBar } from "./loadingBar.ts";
export { menuDialog, tooltipMobileDialog } from "./menus.ts";
export { sitemessage, successCheck } from "./messages.ts";
export { globalpreloader } from "./overlay.ts";
export { ParametersLive } from "./parameter/live/index.ts";
export { Parameter, type ParameterOptions } from "./parameter/model.ts";
export { pstranslit } from "./parameter/transliteration.ts";
export * from "./pictures.ts";
export { _scrollTo, _scrollToBottom, _scrollTop, _scrollToTop } from "./scrolling.ts";
export { mobsearch, search } from "./search.ts";
export { decodeSeoLinks, encodeSeoLinks } from "./seoLinks.ts";
export { SwipeParallaxNew } from "./swipe.ts";
export { swipedetect } from "./swipeDetection.ts";
export { tooltip } from "./tooltip.ts";
export { initUpload } from "./upload.ts";
export { wnd } from "./window.ts";

/** For stars that somebody gives: nothing is left to do. */
export function fastars(): void {}
