import { Platform } from "./corvel/platform";
import { hSDK } from "./sdk/index";

const page = globalThis as { project_config?: object; _OpenApi?: boolean };

page.project_config ??= {}; // what a site changes in the older client
page._OpenApi ??= false; // true when the older client runs inside a foreign page

Object.assign(globalThis, { Platform, hSDK });
