/** The globals of the page that records use. */
interface App {
  user?: { address?: { value: string | null } };
  platform?: {
    whiteList?: readonly string[];
    sdk?: { categories?: { fromTags(tags: string[], language: string): { categories: unknown[] } } };
  };
}

interface Globals {
  app?: App;
  project_config?: { preferredtags?: string[] };
  /** True on the test network. */
  testhalvora?: boolean;
}

export const page = globalThis as unknown as Globals;

export const signedInAddress = (): string | null | undefined => page.app?.user?.address?.value;
