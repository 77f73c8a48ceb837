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
  const { promise: isDone, resolve: end } = Promise.withResolvers<void>();
  navigator.locks?.request(key, () => isDone).catch(() => {}); // it ends with the page, too
  try {
    localStorage.setItem(key, JSON.stringify({ ...text, sentAt: Date.now() } satisfies KeptText));
  } catch (error) {
    console.warn("[drafts] A text is kept in memory only:", error);
  }
  return () => {
    localStorage.removeItem(key);
    end();
  };
}

const isKeptFor = ({ address }: Drafts, key: string | null): key is string => !!key?.startsWith(`${PREFIX}${address}:`);

/** Names each text that another tab begins to send, once that is done or the tab has gone away. */
export function followSenders(drafts: Drafts, take: (keys: string[]) => Promise<void>, signal: AbortSignal): void {
  const follow = ({ key, newValue }: StorageEvent) => {
    if (newValue && isKeptFor(drafts, key)) void navigator.locks?.request(key, () => take([key]));
  };
  addEventListener("storage", follow, { signal });
}

/**
 * What was being sent when a page went away is sent now, unless the database has it. Where more would go with a text than is
 * known here, it is a draft again. `keys`: at a start all there are.
 */
export async function restoreUnstored(
  drafts: Drafts,
  isStored: (text: SentText) => Promise<boolean>,
  send: (text: SentText) => Promise<unknown>,
  keys = Object.keys(localStorage).filter((key) => isKeptFor(drafts, key)),
): Promise<void> {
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
