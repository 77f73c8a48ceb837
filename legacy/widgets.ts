import { HVWIDGETS } from "./toolkit/embeds";

Object.assign(globalThis, { HVWIDGETS });
