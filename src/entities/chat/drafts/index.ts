/**
 * Unsent input of each account, by room. Texts are in local storage: unlike a database, it writes at once, so that they
 * survive a crash. If it is full, they last as long as the page, as does all other input.
 */
import { warnBeforeUnload } from "#shared/lib/interaction/unloadWarning";
import { storeFreeingSpace } from "#shared/lib/storage/storageQuota";
import { reactive, shallowReactive, shallowRef } from "vue";
import type { DisplayMessage } from "#entities/chat/types";

const PREFIX = "merelin-chat:draft:";
/** Earlier versions stored all drafts in one record: room id to text. */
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
  /** Edits that the user left for another room. */
  readonly edits = new Map<string, { message: DisplayMessage; text: string }>();
  readonly polls = reactive(new Map<string, PollDraft>());
  /** Descriptions of groups. */
  readonly topics = shallowReactive(new Map<string, string>());
  readonly recordings = shallowReactive(new Map<string, Recording>());

  constructor(readonly address: string) {
    for (const key of Object.keys(localStorage)) this.applyStored(key, localStorage.getItem(key));
  }

  get(roomId: string): string {
    return this.texts.get(prefixOf(this.address) + roomId) ?? "";
  }

  /** A blank text deletes the draft. */
  set(roomId: string, text: string): void {
    const key = prefixOf(this.address) + roomId;
    const isBlank = !text.trim();
    this.applyStored(key, isBlank ? null : text);
    try {
      if (isBlank) localStorage.removeItem(key);
      else storeFreeingSpace(key, text);
    } catch (error) {
      console.warn("[drafts] Kept in memory only:", error);
    }
  }

  /** Inserts a text before the draft. */
  prepend(roomId: string, text: string): void {
    this.set(roomId, [text, this.get(roomId)].filter((part) => part.trim()).join("\n"));
  }

  /** Whether closing the page would lose input. */
  hasUnsavedInput(): boolean {
    const isWritten = ({ question, options }: PollDraft) =>
      [question, ...options.map(({ text }) => text)].some(Boolean);
    const isChanged = ({ message, text }: { message: DisplayMessage; text: string }) => text !== message.content;
    if (this.topics.size || this.recordings.size) return true;
    return [...this.polls.values()].some(isWritten) || [...this.edits.values()].some(isChanged);
  }

  /** Takes over a record from local storage, which another tab may have written. Ignores those of other accounts. */
  applyStored(key: string, text: string | null): void {
    if (!key.startsWith(prefixOf(this.address))) return;
    if (text === null) this.texts.delete(key);
    else this.texts.set(key, text);
  }
}

const current = shallowRef<AccountDrafts>();
/** The drafts of all accounts that were active in this page, so that a switch of accounts loses no input. */
const draftsByAddress = new Map<string, AccountDrafts>();
if (globalThis.window) warnBeforeUnload(() => [...draftsByAddress.values()].some((drafts) => drafts.hasUnsavedInput()));
globalThis.addEventListener?.("storage", ({ key, newValue }) => {
  if (key) for (const drafts of draftsByAddress.values()) drafts.applyStored(key, newValue);
});

/** Called when another account becomes active. */
export function useDraftsOf(address: string | null): void {
  if (address && !draftsByAddress.has(address)) draftsByAddress.set(address, new AccountDrafts(address));
  current.value = draftsByAddress.get(address ?? "");
}

/** Called after a logout. Drafts in local storage are deleted with the account's other records. */
export function keepOnlyDraftsOf(addresses: string[]): void {
  for (const address of draftsByAddress.keys()) if (!addresses.includes(address)) draftsByAddress.delete(address);
}

/** For callers that may write after a switch of accounts: the object stays that of its account. */
export const currentDrafts = () => current.value;

export const drafts = {
  get: (roomId: string): string => current.value?.get(roomId) ?? "",
  set: (roomId: string, text: string): void => current.value?.set(roomId, text),
};

/** Removes all unsent input in the room. */
export function removeDraft(address: string, roomId: string): void {
  const key = prefixOf(address) + roomId;
  localStorage.removeItem(key);
  const accountDrafts = draftsByAddress.get(address);
  accountDrafts?.applyStored(key, null);
  for (const kind of ["edits", "polls", "topics", "recordings"] as const) accountDrafts?.[kind].delete(roomId);
}

/** Earlier versions stored drafts without an account. They are moved to this one. */
export function adoptOldDrafts(address: string): void {
  const old = new Map(readOldRecord());
  for (const key of Object.keys(localStorage))
    if (key.startsWith(`${PREFIX}!`)) old.set(key.slice(PREFIX.length), localStorage.getItem(key)!);

  const adopted = new AccountDrafts(address);
  for (const [roomId, text] of old) {
    localStorage.removeItem(PREFIX + roomId); // first, to free space for the new record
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
