/** The UI components of the older client. */

export { Caption } from "./caption";
export { carousel } from "./carousel";
export { Circles, randVal } from "./circles";
export { copycleartext, copyText } from "./clipboard";
export { dialog } from "./dialog";
export { inputDialogNew } from "./inputDialog";
export { after, append, before, ecaretPosition, html, prepend, replaceWith } from "./insertion";
export { inView } from "./inView";
export { LoadingBar } from "./loadingBar";
export { menuDialog, tooltipMobileDialog } from "./menus";
export { sitemessage, successCheck } from "./messages";
export { globalpreloader } from "./overlay";
export { ParametersLive } from "./parameter/live/index";
export { Parameter, type ParameterOptions } from "./parameter/model";
export { pstranslit } from "./parameter/transliteration";
export * from "./pictures";
export { _scrollTo, _scrollToBottom, _scrollTop, _scrollToTop } from "./scrolling";
export { mobsearch, search } from "./search";
export { decodeSeoLinks, encodeSeoLinks } from "./seoLinks";
export { SwipeParallaxNew } from "./swipe";
export { swipedetect } from "./swipeDetection";
export { tooltip } from "./tooltip";
export { initUpload } from "./upload";
export { wnd } from "./window";

/** Older pages call this for star ratings. It has no effect. */
export function fastars(): void {}
