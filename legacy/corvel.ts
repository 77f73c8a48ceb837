/** Publishes the platform object of the older client and its SDK. */
import { Platform } from "./corvel/platform";
import { hSDK } from "./sdk/index";

const page = globalThis as { project_config?: object; _OpenApi?: boolean };

page.project_config ??= {}; // a site's changes to the older client's configuration
page._OpenApi ??= false; // true when the older client runs inside a foreign page

Object.assign(globalThis, { Platform, hSDK });
