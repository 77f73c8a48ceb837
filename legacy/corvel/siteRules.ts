/** Feature switches of the older client's site, and lists of accounts that it treats differently. */
import { settings } from "#shared/config/settings";

/** Without a prototype, since the keys that are looked up may be any text. */
const setOf = (addresses: string[] = []): Record<string, boolean> =>
  Object.assign(Object.create(null), Object.fromEntries(addresses.map((address) => [address, true])));

/** From 15 December to 15 January. */
function isChristmasTime(date: Date): boolean {
  const [month, day] = [date.getMonth(), date.getDate()];
  return month === 11 ? day >= 15 : month === 0 && day <= 15;
}

export class SiteRules {
  /** Verified accounts: bad ratings don't hide them. */
  readonly real = setOf(settings.verifiedAddresses);
  /** Blocked everywhere. */
  readonly bch = setOf();
  /** Blocked only in browsers. */
  readonly bchl = setOf();
  /** Not used here, but kept for older pages. */
  readonly nvadr = setOf();
  /** Treated as deleted before the chain says so. */
  readonly deletedtest = setOf();
  readonly testaddresses = settings.testAddresses;
  readonly testchataddresses = settings.chatTestAddresses;
  /** Accounts whose names may contain the names of the platform and its network. */
  readonly whiteList = settings.reservedNameAddresses;
  /** Words that no name may contain. */
  readonly bwdictionary = settings.forbiddenNameWords.map((word) => word.toLowerCase());
  /** Matches links in a text, with or without a scheme. */
  readonly linkPattern = /(?:[-\w@:%+.~#?&/=]{2,256}\.[a-z]{2,5}\b|merelin:\/)(?:\/[-\w@:%+.~#?&/=|]*)?/gi;

  readonly values = { alph: [..."0123456789abcdefghijklmnopqrstuvwxyz"] };
  readonly ischristmastime = isChristmasTime(new Date());
  readonly released = { vidgets: { staking: true } };
  repost = true;
  videoenabled = true;
  /** Seconds between two blocks. */
  readonly avblocktime = 45;
}
