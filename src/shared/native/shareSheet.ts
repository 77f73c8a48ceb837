/** The phone's share sheet. */
import { registerPlugin } from "@capacitor/core";

export interface ShareOptions {
  title?: string;
  text?: string;
  url?: string;
  /** Addresses of files on the phone. */
  files?: string[];
}

export const ShareSheet = registerPlugin<{ share(options: ShareOptions): Promise<unknown> }>("Share");
