/** The page's interface to the older client's desktop shell. */
export { IpcBridge } from "./ipcBridge";
export { System16 } from "#entities/platform/node/desktop/system16";
export { WssDummy } from "#entities/platform/node/desktop/wssDummy";
