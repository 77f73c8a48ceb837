/** What the chain knows of an account. */
import type { Api } from "./legacy";
import { findAny } from "./node/askAny";
import { agreed } from "./node/witnesses";

export async function ownerOfName(api: Api, name: string): Promise<string | null> {
  const owners = await agreed<{ address?: string }[]>(api, "getuseraddress", [name]);
  return (Array.isArray(owners) && owners[0]?.address) || null;
}

/** Whether the account has coins to act with, as any proxy says: one could hide them. */
export async function hasCoins(api: Api, address: string): Promise<boolean> {
  const read = (outputs: unknown) => (Array.isArray(outputs) && outputs.length > 0) || undefined;
  return !!(await findAny(api, "txunspent", [[address], 1, 9_999_999], read));
}
