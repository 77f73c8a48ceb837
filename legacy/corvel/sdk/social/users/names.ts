/** Finds accounts by name, and mentions in texts. */
import { bitcoin } from "#entities/platform/chain/index";
import type { Platform } from "../../../platform";

const MENTION = /(?:^|\s)@\w+/g;

export function isAddress(text: string): boolean {
  try {
    return Boolean(bitcoin.address.fromBase58Check(text));
  } catch {
    return false;
  }
}

export async function findAddress({ app, sdk }: Platform, text?: string | null): Promise<string | null> {
  if (!text || isAddress(text)) return text || null;
  const { nameAddress, userInfo } = app.hsdk;
  const name = text.toLowerCase();
  const hasName = (profile?: { name: string }) => profile?.name.toLowerCase() === name;
  const ownProfile = userInfo.getmyoriginal();
  const profile = hasName(ownProfile) ? ownProfile : userInfo.findlocal(hasName);
  return profile?.address || sdk.users.nameaddressstorage[name] || (await nameAddress.load(name)) || null;
}

/** Returns the owner's address, or "hvrasystem" if a page of the site has the name. */
export async function findOwner({ app }: Platform, name: string, isReload?: boolean): Promise<string | undefined> {
  const pages = app.map ?? {};
  const isPage = Object.hasOwn(pages, name) || Object.values(pages).some(({ uri, href }) => [uri, href].includes(name));
  return isPage ? "hvrasystem" : app.hsdk.nameAddress.load(name, isReload);
}

/** Replaces the first mention by what `build` returns for all mentions, and removes the others. */
export function replacePattern<T>(text: string, build: (mentions: string[], extra?: T) => string, extra?: T): string {
  const mentions = text.match(MENTION);
  if (!mentions) return text;
  const replacement = build(mentions, extra);
  let isFirst = true;
  return text.replace(MENTION, () => {
    const shown = isFirst ? replacement : " ";
    isFirst = false;
    return shown;
  });
}
