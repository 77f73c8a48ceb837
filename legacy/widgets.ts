/** Publishes the widgets that replace links to the platform's site by live content. */
import { HVWIDGETS } from "./toolkit/embeds";

Object.assign(globalThis, { HVWIDGETS });
