/** The user's own names for contacts (aliases). The devices share them through the account data; the latest change wins. */
import type { MatrixEvent } from "matrix-js-sdk";
import { readUserAliases } from "#entities/chat/kit/index";
import { ALIASES_TYPE, ENCRYPTED_ALIASES_TYPE } from "#entities/chat/matrix/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { isRefusal } from "#entities/chat/outbox/index";
import { isAlphanumeric } from "../clientRoom";
import { readAliasRecord, writeAliasRecord } from "./aliasRecord";
import type { ChatState } from "../state";

const RETRY_MS = 30_000;

async function applyAlias(state: ChatState, address: string, alias: string, updatedAt: number): Promise<void> {
  const aliases = new Map(state.people.localAliases.value);
  if (alias) aliases.set(address, alias);
  else aliases.delete(address);
  state.people.localAliases.value = aliases;
  state.people.aliasTimes.set(address, updatedAt);
  try {
    await state.chatDbKitRef.value?.users.setAlias(address, alias || null, updatedAt);
  } catch (error) {
    console.warn("[chat-store] alias could not be stored:", error);
  }
}

/**
 * Writes the aliases that are newer than the account data, including those that were changed offline. `readAliasRecord` ignores
 * some people, such as users of other servers: their names would always seem to be missing, and be sent again and again.
 */
async function publishAliases(state: ChatState): Promise<void> {
  if (!state.service.isChatsReady()) return; // called again after the first sync, which has the changes of other devices
  const entries = readAliasRecord(state);
  for (const [address, updatedAt] of state.people.aliasTimes)
    if (isAlphanumeric(address) && updatedAt > (entries.get(address)?.updatedAt ?? 0))
      entries.set(address, { name: state.people.localAliases.value.get(address) ?? "", updatedAt });
  if (entries.size) await writeAliasRecord(state, entries);
}

function schedulePublishing(state: ChatState, delayMs = 0): void {
  state.timers.start("publish aliases", delayMs, () => {
    const publishing = state.service.runExclusive("publish aliases", () => publishAliases(state));
    publishing.catch((error: unknown) => {
      console.warn("[chat-store] setContactAlias: account_data sync failed (best-effort):", error);
      if (!isRefusal(error)) schedulePublishing(state, RETRY_MS);
    });
  });
}

/** A blank name removes the alias. */
export async function setContactAlias(state: ChatState, id: string, name: string): Promise<void> {
  if (!id) return;
  const address = addressFromMatrixId(id);
  const updatedAt = Math.max(Date.now(), (state.people.aliasTimes.get(address) ?? 0) + 1);
  const storing = applyAlias(state, address, name.trim(), updatedAt);
  schedulePublishing(state);
  await storing;
}

/** Applies changes that another device has made. */
export async function handleAccountDataEvent(state: ChatState, event: Pick<MatrixEvent, "getType">): Promise<void> {
  if ([ALIASES_TYPE, ENCRYPTED_ALIASES_TYPE].includes(event.getType())) await syncAliasesFromMatrix(state);
}

/**
 * Takes over newer aliases from the account data. Called when that changes, and after the first sync, whose account data arrives
 * before anything listens to events.
 */
export async function syncAliasesFromMatrix(state: ChatState): Promise<void> {
  const kit = state.chatDbKitRef.value;
  for (const [address, { name, updatedAt }] of readAliasRecord(state)) {
    // a removed alias leaves its time in the database only
    const stored = await kit?.users.getAliasUpdatedAt(address).catch(() => 0);
    const known = Math.max(stored ?? 0, state.people.aliasTimes.get(address) ?? 0);
    if (known) state.people.aliasTimes.set(address, known);
    if (updatedAt > known) await applyAlias(state, address, name, updatedAt);
  }
  schedulePublishing(state);
}

function applyStored(state: ChatState, stored: Map<string, { alias: string; updatedAt: number }>): void {
  state.people.localAliases.value = new Map([...stored].map(([address, { alias }]) => [address, alias]));
  for (const [address, { updatedAt }] of stored) state.people.aliasTimes.set(address, updatedAt);
}

export async function loadLocalAliases(state: ChatState): Promise<void> {
  try {
    const stored = await state.chatDbKitRef.value?.users.getAllAliases();
    if (stored) applyStored(state, stored);
  } catch (error) {
    console.warn("[chat-store] loadLocalAliases failed:", error);
  }
}

/** Shows the account's aliases before its chat has started. */
export async function hydrateLocalAliasesEarly(state: ChatState, address: string): Promise<void> {
  if (!address || state.people.localAliases.value.size) return;
  try {
    const stored = await readUserAliases(address);
    if (!state.people.localAliases.value.size) applyStored(state, stored);
  } catch (error) {
    console.warn("[chat-store] hydrateLocalAliasesEarly failed:", error);
  }
}
