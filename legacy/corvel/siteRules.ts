/** What the older client's site shows, and which accounts it treats in a special way. */
import { settings } from "#shared/config/settings";

/** Looked up by addresses that may be anything. */
const marked = (addresses: string[] = []): Record<string, boolean> =>
  Object.assign(Object.create(null), Object.fromEntries(addresses.map((address) => [address, true])));

/** From the middle of December to that of January. */
function isChristmasTime(date: Date): boolean {
  const [month, day] = [date.getMonth(), date.getDate()];
  return month === 11 ? day >= 15 : month === 0 && day <= 15;
}

export class SiteRules {
  /** Verified: nobody's ratings hide them. */
  readonly real = marked(settings.verifiedAddresses);
  /** Blocked everywhere, and in browsers. */
  readonly bch = marked();
  readonly bchl = marked();
  readonly nvadr = marked();
  /** Deleted here: the chain may not know it yet. */
  readonly deletedtest = marked();
  readonly testaddresses = settings.testAddresses;
  readonly testchataddresses = settings.chatTestAddresses;
  /** Their names may hold those of the platform and its network. */
  readonly whiteList = settings.reservedNameAddresses;
  /** No name may hold these. */
  readonly bwdictionary = settings.forbiddenNameWords.map((word) => word.toLowerCase());
  /** Finds links in a text, with or without a scheme. */
  readonly linkPattern = /(?:[-\w@:%+.~#?&/=]{2,256}\.[a-z]{2,5}\b|merelin:\/)(?:\/[-\w@:%+.~#?&/=|]*)?/gi;

  readonly values = { alph: [..."0123456789abcdefghijklmnopqrstuvwxyz"] };
  readonly ischristmastime = isChristmasTime(new Date());
  readonly released = { vidgets: { staking: true } };
  repost = true;
  videoenabled = true;
  /** Seconds between two blocks. */
  readonly avblocktime = 45;
}
