/** The page's side of the older client's desktop shell. */
export { IpcBridge } from "./ipcBridge.ts";
export { System16 } from "../../src/entities/platform/node/desktop/system16.ts";
export { WssDummy } from "../../src/entities/platform/node/desktop/wssDummy.ts";
