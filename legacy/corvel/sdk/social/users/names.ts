/** Finds people by their names, in texts too. */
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
  const isMeant = (profile?: { name: string }) => profile?.name.toLowerCase() === name;
  const own = userInfo.getmyoriginal();
  const known = isMeant(own) ? own : userInfo.findlocal(isMeant);
  return known?.address || sdk.users.nameaddressstorage[name] || (await nameAddress.load(name)) || null;
}

/** The address that has the name, or "hvrasystem" where the site itself needs it. */
export async function findOwner({ app }: Platform, name: string, isReload?: boolean): Promise<string | undefined> {
  const pages = app.map ?? {};
  const isPage = Object.hasOwn(pages, name) || Object.values(pages).some(({ uri, href }) => [uri, href].includes(name));
  return isPage ? "hvrasystem" : app.hsdk.nameAddress.load(name, isReload);
}

/** What `build` makes of all mentions takes the place of the first one. */
export function replacePattern<T>(text: string, build: (mentions: string[], extra?: T) => string, extra?: T): string {
  const mentions = text.match(MENTION);
  if (!mentions) return text;
  const built = build(mentions, extra);
  let isFirst = true;
  return text.replace(MENTION, () => {
    const place = isFirst ? built : " ";
    isFirst = false;
    return place;
  });
}
