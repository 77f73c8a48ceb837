/** What records and their display forms use of the page: the older scripts before this one, and the application object. */
import type { bitcoin } from "../../chain/index.ts";
import type * as lib from "../../lib/index.ts";

interface App {
  user?: { address?: { value: string | null } };
  platform?: {
    whiteList?: readonly string[];
    sdk?: { categories?: { fromTags(tags: string[], language: string): { categories: unknown[] } } };
  };
}

interface Globals extends Pick<typeof lib, "checkIfAllowedImage" | "clearStringXss" | "parseVideo" | "videoImage"> {
  bitcoin: typeof bitcoin;
  app?: App;
  project_config?: { preferredtags?: string[] };
  /** True on the test network. */
  testhalvora?: boolean;
}

export const page = globalThis as unknown as Globals;

export const signedInAddress = (): string | null | undefined => page.app?.user?.address?.value;
