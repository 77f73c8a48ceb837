/** What nothing in the messenger calls, and the start does not wait for. */
import { edjsHTMLCnt } from "./article/index.ts";
import type { LinkJudge } from "./article/types.ts";
import { AJAX } from "./http/index.ts";
import * as dates from "./lib/dates.ts";
import * as device from "./lib/device.ts";
import * as links from "./lib/findLinks.ts";
import { decodeEntities, hideString, truncateString } from "./lib/format.ts";
import * as pictures from "./lib/pictures.ts";
import * as random from "./lib/random.ts";
import * as similarity from "./lib/similarity.ts";
import * as values from "./lib/values.ts";
import * as toolkit from "./toolkit/index.ts";
import { startPage } from "./toolkit/page.ts";

/** The older client makes its renderers with `new`. */
function edjsHTML(parsers: null, app?: LinkJudge) {
  return edjsHTMLCnt(null, app)(parsers);
}

Object.assign(globalThis, {
  AJAX,
  ...dates,
  ...device,
  ...links,
  ...pictures,
  ...random,
  ...similarity,
  ...toolkit,
  ...values,
  decodeEntities,
  edjsHTML,
  edjsHTMLCnt,
  globalpreloaderid: null,
  hideString,
  truncateString,
});

startPage();
