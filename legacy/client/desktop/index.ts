/** The page's side of the older client's desktop shell. */
export { IpcBridge } from "./ipcBridge.ts";
export { System16 } from "./system16.ts";
export { WssDummy } from "./wssDummy.ts";
