/** The phone's share sheet. */
import { registerPlugin } from "@capacitor/core";

export interface SharedThing {
  title?: string;
  text?: string;
  url?: string;
  /** Addresses of files on the phone. */
  files?: string[];
}

export const ShareSheet = registerPlugin<{ share(thing: SharedThing): Promise<unknown> }>("Share");
