/** Texts on their way into the database. They are no drafts: another tab, which shows those, would send them again. */
const PREFIX = "merelin-chat:unstored:";

/** A new message, or a new wording of one. */
export interface SentText {
  /** The event id or client id of its message. */
  id: string;
  roomId: string;
  typed: string;
  /** What the message will say: mentions read differently there. */
  content: string;
  /** Nothing goes with it: it is no answer and no new wording, for example. */
  isAll?: boolean;
}

/** Those that an earlier version has kept have no time. */
type KeptText = SentText & { sentAt?: number };

interface Drafts {
  readonly address: string;
  get(roomId: string): string;
  set(roomId: string, text: string): void;
}

/** Puts a text before what is typed in its room since. */
export const prependTo = (drafts: Drafts, roomId: string, text: string): void =>
  drafts.set(roomId, [text, drafts.get(roomId)].filter((part) => part.trim()).join("\n"));

/** Makes a text that is being sent outlast the page. To be ended once it is stored. */
export function keepUntilStored({ address }: Drafts, text: SentText): () => void {
  const key = `${PREFIX}${address}:${crypto.randomUUID()}`;
  try {
    localStorage.setItem(key, JSON.stringify({ ...text, sentAt: Date.now() } satisfies KeptText));
  } catch (error) {
    console.warn("[drafts] A text is kept in memory only:", error);
  }
  return () => localStorage.removeItem(key);
}

/**
 * At a start: what was being sent when a page went away is sent now, unless the database has it. Where more would go with a text
 * than is known here, it is a draft again.
 */
export async function restoreUnstored(
  drafts: Drafts,
  isStored: (text: SentText) => Promise<boolean>,
  send: (text: SentText) => Promise<unknown>,
): Promise<void> {
  const keys = Object.keys(localStorage).filter((one) => one.startsWith(`${PREFIX}${drafts.address}:`));
  const kept = keys.map((key) => ({ key, text: JSON.parse(localStorage.getItem(key) ?? "null") as KeptText | null }));
  kept.sort((one, other) => (one.text?.sentAt ?? 0) - (other.text?.sentAt ?? 0));
  const toSend = kept.filter(({ text }) => text?.isAll);
  const others = kept.filter(({ text }) => !text?.isAll).toReversed(); // each is put before the later ones
  for (const { key, text } of [...others, ...toSend]) {
    const isLost = text && !(await isStored(text));
    if (!localStorage.getItem(key)) continue; // the tab that sends it, or another that has started, was faster
    localStorage.removeItem(key);
    if (!isLost) continue;
    const release = text.isAll && keepUntilStored(drafts, text); // this page may go away as well
    const isSent = text.isAll && (await send(text).then(Boolean, () => false));
    if (!isSent) prependTo(drafts, text.roomId, text.typed);
    if (release) release();
  }
}
