/** Sends requests through Tor in the Android and desktop applications. Not loaded in browsers. */
export { useTorStore } from "./tor/torStore";
