/** Names of accounts, and links to their pages. */
import type { Platform } from "../platform";

export function createNameLookup(platform: Platform) {
  const { app, sdk } = platform;

  /** Removes characters that names may not have. Two names can become the same. */
  function clearname(name?: unknown, isMasked?: boolean): unknown {
    if (!name) return "";
    if (typeof name !== "string") return name;
    const clean = name.replace(/[^\w. *]/g, "");
    return isMasked ? sdk.user.maskNotAllowedName(clean) : clean;
  }

  return {
    clearname,
    name: (address: string): string | undefined => app.hsdk.userInfo.getShortForm(address).name || undefined,
    authorlink(address: string): string {
      const { clname } = app.hsdk.userInfo.getShortForm(address);
      return clname ? encodeURIComponent(clname.toLowerCase()) : `authorn?address=${address}`;
    },
    authororexplorerlink: (address: string): string => `${app.meta?.blockexplorer ?? ""}address/${address}`,
    relation: (address: string, kind?: string) => app.hsdk.userInfo.getmy()?.relation(address, kind),
  };
}
