/** Functions that the messenger doesn't call. The start of the page doesn't wait for this script. */
import { replaceArchiveInImage } from "./article/images";
import { edjsHTMLCnt } from "./article/index";
import type { LinkChecker } from "./article/types";
import { AJAX } from "./http/index";
import * as dates from "./lib/dates";
import * as device from "./lib/device";
import { easeOutQuint } from "./lib/easing";
import * as encodings from "./lib/encodings";
import * as files from "./lib/files";
import * as links from "./lib/findLinks";
import { decodeEntities, hideString, truncateString } from "./lib/format";
import { resizeGif } from "./lib/gifs";
import { maskValue } from "./lib/masks";
import * as pictures from "./lib/pictures";
import * as random from "./lib/random";
import * as requests from "./lib/requests";
import * as similarity from "./lib/similarity";
import { settingsLocalstorage } from "./lib/storedSettings";
import * as values from "./lib/values";
import * as toolkit from "./toolkit/index";
import { startPage } from "./toolkit/page";

/** The older client also calls this with `new`. */
function edjsHTML(parsers: null, app?: LinkChecker) {
  // Under `new`, an object or function returned here becomes the result in place of the new
  // object. An arrow function couldn't be called that way.
  return edjsHTMLCnt(null, app)(parsers);
}

/**
 * Taken out so that it doesn't become a global name; it is called once below.
 */
const { extendDates, ...dateFunctions } = dates;
// Names in a module aren't visible to other scripts, so they are set on the global object. If two
// groups share a name, the later one wins.
Object.assign(globalThis, {
  AJAX,
  ...dateFunctions,
  ...device,
  ...encodings,
  ...files,
  ...links,
  ...pictures,
  ...random,
  ...requests,
  ...similarity,
  ...toolkit,
  ...values,
  decodeEntities,
  easeOutQuint,
  edjsHTML,
  edjsHTMLCnt,
  globalpreloaderid: null,
  hideString,
  maskValue,
  replaceArchiveInImage,
  resizeGif,
  settingsLocalstorage,
  toDataURL: encodings.getBase64,
  truncateString,
});

// Both calls follow the assignment, so code that they run already finds the global names.
extendDates();
startPage();
