/** Free coins for new accounts, which a proxy sends once per account after a solved captcha. */
import type { Platform } from "../../../platform";

export type ProxyOptions = Parameters<Platform["app"]["api"]["fetchauth"]>[2] & { proxy: string };

/** A name or a registration means that the account has had its coins. On errors, the proxy decides. */
export async function mayHaveFreeCoins({ app, sdk }: Platform, address: string): Promise<boolean> {
  await sdk.users.get(address);
  if (app.hsdk.userInfo.get(address)?.name) return false;
  return new Promise((resolve) => sdk.address.registration(address, (isRegistered) => resolve(!isRegistered)));
}

/** Returns null if the account can't get free coins. */
export async function requestFreeCoins(platform: Platform, options?: ProxyOptions): Promise<true | null> {
  const { app, sdk } = platform;
  const account = app.Actions.getCurrentAccount();
  if (!account || !(await mayHaveFreeCoins(platform, account.address))) return null;
  const request = { address: account.address, captcha: sdk.captcha.done };
  const proxy = options ?? { proxy: (await app.api.get.proxywithwalletls()).id };
  const { id } = await app.api.fetchauth("free/registration", request, proxy);
  account.willChangeUnspentsCallback(id, proxy);
  return true;
}
