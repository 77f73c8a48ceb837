/** General functions of the older scripts. `functionsfirst.ts` publishes them as globals. */
export { b64_to_utf8, convertArrayBufferToString, convertStringToArrayBuffer } from "./base64.ts";
export {
  clearScripts,
  clearStringXss,
  clearTagString,
  superXSS,
  withoutTags,
} from "../../src/entities/platform/lib/cleaning.ts";
export { getbaseorientation, isInStandaloneMode, isios, istelevision } from "../../src/entities/platform/lib/device.ts";
export { equalhash, hexDecode, hexEncode, MD5 } from "../../src/entities/platform/lib/digest.ts";
export { lazyActions, lazyEach } from "./lazyEach.ts";
export { trimHtml } from "./format.ts";
export {
  checkIfAllowedImage,
  checkIfAllowedImageApply,
  checkUrlForImage,
  formatInternalLink,
  formatInternalLinkHref,
  formatInternalLinkReverse,
  getcommonlinkProtocol,
  thislink,
} from "./links.ts";
export * from "./lists.ts";
export { deep, deepInsert, getMethods, getVars, toDeepKey } from "./lookup.ts";
export { isEqual, removeEqual, removeEqualRIObj, replaceEqual } from "../../src/entities/platform/lib/matching.ts";
export { boolnum, dround, toFixed } from "./numbers.ts";
export { parameters } from "./parameters.ts";
export { topPreloader, topPreloader2 } from "./progressBar.ts";
export { getRandomValues, makeid, makesystemid, rand } from "../../src/entities/platform/lib/random.ts";
export { importCss, importScript, importScripts, ricfbl } from "./scripts.ts";
export * from "../../src/entities/platform/lib/text.ts";
export { RifTicker, rifticker } from "./ticker.ts";
export { parseVideo, videoImage } from "../../src/entities/platform/lib/video.ts";
export { processArray, pretry, retry, retryLazy, slowMade } from "../../src/entities/platform/lib/waiting.ts";
