/** Merges the profiles that the proxies return for a person with the one that this device has stored. */
import { quorumOf, trustedAnswer } from "#entities/platform/node/quorum";
import { isOfKind, type VerifiedTransactions } from "#entities/platform/queue/verifiedTransactions";
import { UserInfo } from "#entities/platform/records/userInfo";

/** A profile with the short names of its chain record. */
export interface RawProfile {
  address: string;
  /** The number of the registration. */
  id?: number;
  /** The name. Like the other texts, it is empty while the proxies disagree on it. */
  n: string;
  l?: string;
  a?: string;
  s?: string;
  i?: string;
  b?: string;
  r?: string;
  /** Public keys, joined by commas. Undefined while the proxies disagree on them. */
  k?: string;
  /** The id of the transaction that published it. */
  hash?: string;
  regdate?: number;
  /** The account was deleted. */
  deleted?: unknown;
  /** Results from the ratings of the person's posts and comments. */
  reputation?: number;
  /** Roles on the platform, such as "moderator". */
  badges?: string[];
  /** No two proxies have agreed on the name and keys yet. */
  unconfirmed?: boolean;
  /** The keys can be trusted all the same: the person has signed them, or they were in use before. */
  isSigned?: boolean;
}

export const TEXTS = ["n", "l", "a", "s", "i", "b", "r"] as const;
/**
 * The person signs all texts without separators. These patterns keep a forger from moving text from one field to
 * another.
 */
const FIELD_PATTERNS = {
  l: /^\w{0,5}$/,
  i: /^\S*$/,
  b: /^(\[.*\])?$/s,
  r: /^\w*$/,
  k: /^([\da-f]{66}(,|$))*$/,
};

export const fingerprint = (profile?: RawProfile | null) =>
  profile && JSON.stringify(["id", ...TEXTS, "k"].map((field) => profile[field as keyof RawProfile] ?? ""));

/** The text that a person signs to publish the profile. */
export function signedTextOf(profile: RawProfile): string {
  const record = new UserInfo();
  record.import(profile);
  return record.serialize();
}

/** When the person signed it, in Unix seconds. 0 without a valid signature. */
async function signedAt(transactions: VerifiedTransactions, profile: RawProfile): Promise<number> {
  const { address, hash } = profile;
  const isWellFormed = Object.entries(FIELD_PATTERNS).every(([field, pattern]) =>
    pattern.test(profile[field as "k"] ?? ""),
  );
  if (!hash || !isWellFormed) return 0;
  try {
    const isSigned = await transactions.isWrittenBy(hash, address, signedTextOf(profile));
    const transaction = await transactions.transaction(hash);
    return isSigned && isOfKind(transaction, "userInfo") ? transaction.nTime : 0;
  } catch {
    return 0;
  }
}

/**
 * The newest version that the person has signed. Undefined if two versions fit the same signature but divide the text
 * differently.
 */
export async function newestSigned(
  transactions: VerifiedTransactions,
  versions: RawProfile[],
): Promise<RawProfile | undefined> {
  const times = await Promise.all(versions.map((one) => signedAt(transactions, one)));
  const newest = Math.max(...times);
  const [first, ...others] = versions.filter((_one, i) => newest && times[i] === newest);
  const isDividedDifferently = (one: RawProfile) =>
    one.hash === first.hash && fingerprint({ ...one, id: first.id }) !== fingerprint(first);
  return others.some(isDividedDifferently) ? undefined : first;
}

interface MergeOptions {
  /** The newest version that the person has signed. */
  signed?: RawProfile;
  isOwn: boolean;
  /** The client knows more than one proxy, even if only one responds now. */
  hasOtherProxies: boolean;
}

/**
 * `answers` has the profile that each proxy returned, or null. What the person has signed counts more, except for the
 * name: the chain may have refused it because somebody else has it.
 */
export function mergeProfile(
  known: RawProfile | undefined,
  answers: (RawProfile | null)[],
  { signed, isOwn, hasOtherProxies }: MergeOptions,
): RawProfile | undefined {
  const trusted = known?.unconfirmed && !known.isSigned ? undefined : known;
  const profiles = answers.filter((one) => one !== null);
  const [first = signed] = profiles;
  if (!first) return answers.length > 1 ? trusted : known;

  const agreedValue = (field: keyof RawProfile, before?: RawProfile) => {
    const values = profiles.flatMap((one) => one[field] ?? []); // a proxy may leave out the `id`
    return trustedAnswer(values, before?.[field]);
  };
  // the only proxy may change everything but the keys and the `id`
  const keepsTexts = hasOtherProxies && !!known?.n;
  const texts = TEXTS.map((field) => [field, agreedValue(field, keepsTexts ? trusted : undefined) ?? ""]);
  const keys = answers.map((one) => one?.k);
  const k = signed?.k ?? trustedAnswer(keys, trusted?.k || undefined); // they never change
  const areDeleted = answers.map((one) => !!one?.deleted);
  const deleted = trustedAnswer(areDeleted, hasOtherProxies && trusted ? !!trusted.deleted : undefined);
  const merged: RawProfile = { ...first, ...Object.fromEntries(texts), k, deleted };
  for (const field of TEXTS) if (signed && (isOwn || field !== "n")) merged[field] = signed[field]!;

  const isKnown = known && !known.unconfirmed && known.k === k;
  const isAgreed = !hasOtherProxies || !!quorumOf(answers, (one) => one && one.n + one.k);
  return {
    ...merged,
    id: (agreedValue("id", trusted) as number | undefined) ?? first.id,
    hash: signed?.hash ?? first.hash,
    unconfirmed: !isKnown && !isAgreed && !(isOwn && signed),
    isSigned: !!signed || (known?.isSigned && known.k === k),
  };
}
