/** General functions, which `functionsfirst.ts` publishes as globals. */
export { b64_to_utf8, convertArrayBufferToString, convertStringToArrayBuffer } from "./base64";
export { clearScripts, clearStringXss, clearTagString, superXSS, withoutTags } from "#entities/platform/lib/cleaning";
export { getbaseorientation, isInStandaloneMode, isios, istelevision } from "#entities/platform/lib/device";
export { equalhash, hexDecode, hexEncode, MD5 } from "#entities/platform/lib/digest";
export { lazyActions, lazyEach } from "./lazyEach";
export { trimHtml } from "./format";
export {
  checkIfAllowedImage,
  checkIfAllowedImageApply,
  checkUrlForImage,
  formatInternalLink,
  formatInternalLinkHref,
  formatInternalLinkReverse,
  getcommonlinkProtocol,
  thislink,
} from "./links";
export * from "./lists";
export { deep, deepInsert, getMethods, getVars, toDeepKey } from "./objectPaths";
export { isEqual, removeEqual, removeEqualRIObj, replaceEqual } from "#entities/platform/lib/matching";
export { boolnum, dround, toFixed } from "./numbers";
export { parameters } from "./parameters";
export { topPreloader, topPreloader2 } from "./progressBar";
export { getRandomValues, makeid, makesystemid, rand } from "#entities/platform/lib/random";
export { importCss, importScript, importScripts, ricfbl } from "./scripts";
export * from "#entities/platform/lib/text";
export { RifTicker, rifticker } from "./ticker";
export { parseVideo, videoImage } from "#entities/platform/lib/video";
export { processArray, pretry, retry, retryLazy, slowMade } from "#entities/platform/lib/waiting";
