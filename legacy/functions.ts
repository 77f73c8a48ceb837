/** What nothing in the messenger calls, and the start does not wait for. */
import { replaceArchiveInImage } from "./article/images.ts";
import { edjsHTMLCnt } from "./article/index.ts";
import type { LinkJudge } from "./article/types.ts";
import { AJAX } from "./http/index.ts";
import * as dates from "./lib/dates.ts";
import * as device from "./lib/device.ts";
import * as encodings from "./lib/encodings.ts";
import * as files from "./lib/files.ts";
import * as links from "./lib/findLinks.ts";
import { decodeEntities, hideString, truncateString } from "./lib/format.ts";
import { resizeGif } from "./lib/gifs.ts";
import { maskValue } from "./lib/masks.ts";
import * as pictures from "./lib/pictures.ts";
import * as random from "./lib/random.ts";
import * as requests from "./lib/requests.ts";
import * as similarity from "./lib/similarity.ts";
import { settingsLocalstorage } from "./lib/storedSettings.ts";
import * as values from "./lib/values.ts";
import * as toolkit from "./toolkit/index.ts";
import { startPage } from "./toolkit/page.ts";

/** The older client makes its renderers with `new`. */
function edjsHTML(parsers: null, app?: LinkJudge) {
  return edjsHTMLCnt(null, app)(parsers);
}

const { extendDates, ...dateFunctions } = dates;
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

extendDates();
startPage();
