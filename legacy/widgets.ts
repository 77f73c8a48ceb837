import { HVWIDGETS } from "./toolkit/embeds.ts";

Object.assign(globalThis, { HVWIDGETS });
