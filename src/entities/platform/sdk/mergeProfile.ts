/** What this device believes about a person, after all that it has known and been told. */
import { quorumOf, trustedAnswer } from "#entities/platform/node/quorum";
import { isOfKind, type VerifiedTransactions } from "#entities/platform/queue/verifiedTransactions";
import { UserInfo } from "#entities/platform/records/userInfo";

/** A profile with the short names of its chain record. */
export interface RawProfile {
  address: string;
  /** The number of the person's registration. */
  id?: number;
  /** Like the other texts, empty while the proxies differ about it. */
  n: string;
  l?: string;
  a?: string;
  s?: string;
  i?: string;
  b?: string;
  r?: string;
  /** Public keys, joined by commas. Undefined while the proxies differ about them. */
  k?: string;
  /** The transaction that it was published with. */
  hash?: string;
  regdate?: number;
  /** The account is no more. */
  deleted?: unknown;
  /** What others' ratings of the person's posts and comments amount to. */
  reputation?: number;
  /** What the platform has made of the person, such as "moderator". */
  badges?: string[];
  /** No two proxies have told the person's name and keys yet. */
  unconfirmed?: boolean;
  /** The keys hold all the same: the person has signed them, or they were in use before. */
  isSigned?: boolean;
}

export const TEXTS = ["n", "l", "a", "s", "i", "b", "r"] as const;
/** A signature doesn't tell where one of them ends. */
const FORMS = {
  l: /^\w{0,5}$/,
  i: /^\S*$/,
  b: /^(\[.*\])?$/s,
  r: /^\w*$/,
  k: /^([\da-f]{66}(,|$))*$/,
};

export const print = (profile?: RawProfile | null) =>
  profile && JSON.stringify(["id", ...TEXTS, "k"].map((field) => profile[field as keyof RawProfile] ?? ""));

/** What a person signs to publish that. */
export function signedWords(profile: RawProfile): string {
  const record = new UserInfo();
  record.import(profile);
  return record.serialize();
}

/** When the person signed it, in Unix seconds; 0 where that can't be shown. */
async function signedAt(proven: VerifiedTransactions, profile: RawProfile): Promise<number> {
  const { address, hash } = profile;
  const isWellFormed = Object.entries(FORMS).every(([field, form]) => form.test(profile[field as "k"] ?? ""));
  if (!hash || !isWellFormed) return 0;
  try {
    const isTrue = await proven.isWrittenBy(hash, address, signedWords(profile));
    const made = await proven.transaction(hash);
    return isTrue && isOfKind(made, "userInfo") ? made.nTime : 0;
  } catch {
    return 0;
  }
}

/** Of several versions of a profile, the newest that the person has signed, if they agree where its texts end. */
export async function newestSigned(
  proven: VerifiedTransactions,
  versions: RawProfile[],
): Promise<RawProfile | undefined> {
  const times = await Promise.all(versions.map((one) => signedAt(proven, one)));
  const newest = Math.max(...times);
  const [first, ...others] = versions.filter((_one, i) => newest && times[i] === newest);
  const isCutElsewhere = (one: RawProfile) =>
    one.hash === first.hash && print({ ...one, id: first.id }) !== print(first);
  return others.some(isCutElsewhere) ? undefined : first;
}

interface Circumstances {
  /** The newest version that the person has signed. */
  signed?: RawProfile;
  isOwn: boolean;
  /** There are other proxies, though they may be silent. */
  hasOthers: boolean;
}

/**
 * What somebody has signed holds, apart from the name: whether that is free only the chain can tell. `said` has null
 * where a proxy knows of no profile.
 */
export function mergeProfile(
  known: RawProfile | undefined,
  said: (RawProfile | null)[],
  { signed, isOwn, hasOthers }: Circumstances,
): RawProfile | undefined {
  const sure = known?.unconfirmed && !known.isSigned ? undefined : known;
  const named = said.filter((one) => one !== null);
  const [first = signed] = named;
  if (!first) return said.length > 1 ? sure : known;

  const tell = (field: keyof RawProfile, before?: RawProfile) => {
    const words = named.flatMap((one) => one[field] ?? []); // one may leave out the number
    return trustedAnswer(words, before?.[field]);
  };
  const isNamed = hasOthers && !!known?.n; // the only proxy there is changes all but keys and number
  const texts = TEXTS.map((field) => [field, tell(field, isNamed ? sure : undefined) ?? ""]);
  const keys = said.map((one) => one?.k);
  const k = signed?.k ?? trustedAnswer(keys, sure?.k || undefined); // they never change
  const isGone = said.map((one) => !!one?.deleted);
  const deleted = trustedAnswer(isGone, hasOthers && sure ? !!sure.deleted : undefined);
  const words: RawProfile = { ...first, ...Object.fromEntries(texts), k, deleted };
  for (const field of TEXTS) if (signed && (isOwn || field !== "n")) words[field] = signed[field]!;

  const isKnown = known && !known.unconfirmed && known.k === k;
  const isTold = !hasOthers || !!quorumOf(said, (one) => one && one.n + one.k);
  return {
    ...words,
    id: (tell("id", sure) as number | undefined) ?? first.id,
    hash: signed?.hash ?? first.hash,
    unconfirmed: !isKnown && !isTold && !(isOwn && signed),
    isSigned: !!signed || (known?.isSigned && known.k === k),
  };
}
