/** What this device believes about a person, after all that it has known and been told. */
import { agreedBy } from "../node/witnesses.ts";

/** What decides whether two people can read each other. */
export interface KeyClaim {
  /** The number of the person's registration. */
  id?: number;
  /** Public keys, joined by commas. */
  k?: string;
}

/** A profile with the short names of its chain record. Keys and number are undefined while the proxies differ about them. */
export interface RawProfile extends KeyClaim {
  address: string;
  /** Like the other texts, empty while the proxies differ about it. */
  n: string;
  l?: string;
  a?: string;
  s?: string;
  i?: string;
  b?: string;
  r?: string;
  regdate?: number;
  /** What others' ratings of the person's posts and comments amount to. */
  reputation?: number;
  /** What the platform has made of the person, such as "moderator". */
  badges?: string[];
  /** No two proxies have told the same of the person yet. */
  unconfirmed?: boolean;
  /** The keys hold all the same: they were in use before, or a text could be read with them. No proxy can bring that about. */
  isProven?: boolean;
  /** What each proxy has said, while they differ about keys or number. */
  claims?: KeyClaim[];
  /** The texts about which they differ. */
  disputed?: readonly (typeof TEXTS)[number][];
  /** The own one: when this device last knew for sure that nothing newer was signed. Unix seconds. */
  sureAt?: number;
  /** When it was published here, as long as the proxies tell nothing newer. */
  editedAt?: number;
}

export const TEXTS = ["n", "l", "a", "s", "i", "b", "r"] as const;
/** What a person has signed, and the number that it has on the chain; the rest is what others make of it. */
const SIGNED = ["id", ...TEXTS, "k"] as const;

const signedPart = (profile: RawProfile) =>
  Object.fromEntries(SIGNED.map((field) => [field, profile[field] ?? ""])) as Pick<RawProfile, (typeof SIGNED)[number]>;
export const print = (profile: RawProfile | null) => (profile ? JSON.stringify(signedPart(profile)) : "");
const printWithoutKeys = (profile: RawProfile | null) => print(profile && { ...profile, k: "" });

interface Circumstances {
  /** The account's own profile, which it may sign again: one that only one proxy knows, or tells in another way, is none. */
  isOwn: boolean;
  /** There are other proxies, though they may be silent. */
  hasOthers: boolean;
}

/**
 * Two proxies change anything. One alone changes nobody who is known, and its word about somebody new counts until it is contradicted.
 * Keys never change: of two proxies that name different ones, be it one after the other, one lies. `said` has null where a proxy knows
 * of no profile.
 */
export function believe(
  known: RawProfile | undefined,
  said: (RawProfile | null)[],
  { isOwn, hasOthers }: Circumstances,
): RawProfile | undefined {
  const agreed = agreedBy(said, print);
  if (agreed) return agreed;
  const named = said.filter((profile) => profile !== null);
  const isAlone = hasOthers && said.length === 1;
  const sure = known?.unconfirmed ? undefined : known;
  const proven = known?.isProven ? known : sure;
  if (!named.length) return isAlone ? known : proven;
  if (isAlone && known?.claims) {
    // whoever is left may be the one that lied; a text will tell
    const [{ id, k }] = named;
    const isNews = known.claims.length < 2 && known.claims[0].k !== k;
    return isNews ? { ...known, claims: [...known.claims, { id, k }] } : known;
  }

  const [first] = named;
  const texts = hasOthers ? (agreedBy(said, printWithoutKeys) ?? sure) : first;
  const isOpen = (field: (typeof TEXTS)[number]) =>
    isOwn
      ? said.length > 1
      : (isAlone && known?.disputed?.includes(field)) || named.some((other) => other[field] !== first[field]);
  const disputed = texts ? undefined : TEXTS.filter(isOpen);

  const words = isAlone && known && !proven ? [first, known] : named;
  const withKeys = words.filter(({ k }) => k); // a proxy may not have heard of them yet
  const claims = (withKeys.length ? withKeys : named).map(({ id, k }) => ({ id: proven?.id ?? id, k: proven?.k || k }));
  const [{ id, k }] = claims;
  const isOneId = claims.every((claim) => claim.id === id);
  const isOneK = claims.every((claim) => claim.k === k);
  const isOneWord = hasOthers && !isOwn && isOneK && !!k && !proven?.k;
  return {
    ...first,
    ...(texts && signedPart(texts)),
    ...Object.fromEntries(disputed?.map((field) => [field, ""]) ?? []),
    disputed,
    id: isOneId ? id : undefined,
    k: isOneK ? k : undefined,
    unconfirmed: !texts || isOneWord,
    isProven: known?.isProven,
    claims: isOneId && isOneK ? undefined : claims,
  };
}
