/** How the application's bytes travel where a shell can run Tor. Browsers never load this. */
export { useTorStore } from "./tor/torStore";
