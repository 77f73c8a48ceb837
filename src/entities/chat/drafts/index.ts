/**
 * What the signed-in account has typed in each room but not sent. Local storage keeps it: unlike a database it has written
 * before the page can crash. Where it is full, the text lasts as long as the page.
 */
import { warnBeforeUnload } from "#shared/lib/interaction/unloadWarning";
import { storeFreeingSpace } from "#shared/lib/storage/storageQuota";
import { reactive, shallowReactive, shallowRef } from "vue";
import type { DisplayMessage } from "#entities/chat/types";

const PREFIX = "merelin-chat:draft:";
/** Once, all drafts stood in one record: room id to text. */
const OLD_RECORD = "merelin-chat:drafts";

const prefixOf = (address: string) => `${PREFIX}${address}:`;

export interface PollDraft {
  question: string;
  options: { text: string }[];
}

/** A voice note, or a round video. */
export type RecordingKind = "voice" | "circle";

export interface Recording {
  kind: RecordingKind;
  file: File;
  seconds: number;
  waveform?: number[];
}

export class AccountDrafts {
  private readonly texts = shallowReactive(new Map<string, string>());
  /** Edits that were left for another room, by room, for as long as the page lasts. */
  readonly edits = new Map<string, { message: DisplayMessage; text: string }>();
  /** Polls that are being written, by room, for as long as the page lasts. */
  readonly polls = reactive(new Map<string, PollDraft>());
  /** Descriptions of groups, likewise. */
  readonly topics = shallowReactive(new Map<string, string>());
  /** What was recorded and not sent, likewise. */
  readonly recordings = shallowReactive(new Map<string, Recording>());

  constructor(readonly address: string) {
    for (const key of Object.keys(localStorage)) this.note(key, localStorage.getItem(key)); // others are passed over
  }

  get(roomId: string): string {
    return this.texts.get(prefixOf(this.address) + roomId) ?? "";
  }

  /** A blank text is none. */
  set(roomId: string, text: string): void {
    const key = prefixOf(this.address) + roomId;
    const isBlank = !text.trim();
    this.note(key, isBlank ? null : text);
    try {
      if (isBlank) localStorage.removeItem(key);
      else storeFreeingSpace(key, text);
    } catch (error) {
      console.warn("[drafts] Kept in memory only:", error);
    }
  }

  /** Puts a text before what is typed there since. */
  prepend(roomId: string, text: string): void {
    this.set(roomId, [text, this.get(roomId)].filter((part) => part.trim()).join("\n"));
  }

  /** Whether something would go with the page. */
  hasUnsavedInput(): boolean {
    const isWritten = ({ question, options }: PollDraft) =>
      [question, ...options.map(({ text }) => text)].some(Boolean);
    const isChanged = ({ message, text }: { message: DisplayMessage; text: string }) => text !== message.content;
    if (this.topics.size || this.recordings.size) return true;
    return [...this.polls.values()].some(isWritten) || [...this.edits.values()].some(isChanged);
  }

  /** Takes over what was stored, here or by another tab. */
  note(key: string, text: string | null): void {
    if (!key.startsWith(prefixOf(this.address))) return;
    if (text === null) this.texts.delete(key);
    else this.texts.set(key, text);
  }
}

const current = shallowRef<AccountDrafts>();
/** Of all accounts that were in use in this page: who comes back goes on where they were. */
const known = new Map<string, AccountDrafts>();
if (globalThis.window) warnBeforeUnload(() => [...known.values()].some((drafts) => drafts.hasUnsavedInput()));
globalThis.addEventListener?.("storage", ({ key, newValue }) => {
  if (key) for (const drafts of known.values()) drafts.note(key, newValue);
});

/** To be called whenever another account becomes the active one. */
export function useDraftsOf(address: string | null): void {
  if (address && !known.has(address)) known.set(address, new AccountDrafts(address));
  current.value = known.get(address ?? "");
}

/** All others are signed out. What they have stored goes with their other records. */
export function keepOnlyDraftsOf(addresses: string[]): void {
  for (const address of known.keys()) if (!addresses.includes(address)) known.delete(address);
}

/** For who may hold a text longer than its account is in use: they stay that account's. */
export const currentDrafts = () => current.value;

export const drafts = {
  get: (roomId: string): string => current.value?.get(roomId) ?? "",
  set: (roomId: string, text: string): void => current.value?.set(roomId, text),
};

/** With what else was begun there. */
export function removeDraft(address: string, roomId: string): void {
  const key = prefixOf(address) + roomId;
  localStorage.removeItem(key);
  const begun = known.get(address);
  begun?.note(key, null);
  for (const kind of ["edits", "polls", "topics", "recordings"] as const) begun?.[kind].delete(roomId);
}

/** Drafts once belonged to the device. Those that are left go to the account in use. */
export function adoptOldDrafts(address: string): void {
  const old = new Map(readOldRecord());
  for (const key of Object.keys(localStorage))
    if (key.startsWith(`${PREFIX}!`)) old.set(key.slice(PREFIX.length), localStorage.getItem(key)!);

  const adopted = new AccountDrafts(address);
  for (const [roomId, text] of old) {
    localStorage.removeItem(PREFIX + roomId); // first, so that there is room for the new one
    if (!adopted.get(roomId)) adopted.set(roomId, text);
  }
  localStorage.removeItem(OLD_RECORD);
}

function readOldRecord(): [string, string][] {
  try {
    const record: unknown = JSON.parse(localStorage.getItem(OLD_RECORD) ?? "{}");
    return Object.entries(record ?? {}).filter(([, text]) => typeof text === "string");
  } catch (error) {
    console.warn("[drafts] Old drafts cannot be read:", error);
    return [];
  }
}
