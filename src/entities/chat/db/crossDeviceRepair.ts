/**
 * Earlier versions left undecrypted messages that nothing tries again: without a job, or even without their raw event. One
 * pass over the messages finds both kinds; once nothing is left to do, it is not repeated.
 */
import { ENCRYPTED_PLACEHOLDER, type LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { addDecryptionJobs } from "./decryptionJobs";
import type { GetDecrypter } from "./decryptionWorker";
import type { MessageChanges, RawEvent } from "./messageChanges";

const MARKER = "cross_device_heal_v5";
/** Messages fetched again at one start, and how many at a time. */
const CROSS_DEVICE_HEAL_LIMIT = 50;
const CROSS_DEVICE_HEAL_CHUNK = 5;
/** Messages read at a time, so that others can write in between. */
const PAGE = 500;

export interface RepairTools {
  db: ChatDatabase;
  changes: MessageChanges;
  getDecrypter: GetDecrypter;
  /** The event as the server has it. */
  fetchEvent(roomId: string, eventId: string): Promise<RawEvent | undefined>;
}

type Outcome = "decrypted" | "enqueued" | "skipped";

export async function healCrossDeviceMessages(tools: RepairTools): Promise<void> {
  const { db } = tools;
  if (await db.syncState.get(MARKER)) return;
  const { unqueued, withoutEvent } = await findStuckMessages(db);
  await db.transaction("rw", db.decryptionQueue, async () => addDecryptionJobs(db, unqueued));
  const outcomes: Outcome[] = [];
  if (withoutEvent.length) console.info(`[local-db] Healing ${withoutEvent.length} cross-device messages...`);
  for (let start = 0; start < withoutEvent.length; start += CROSS_DEVICE_HEAL_CHUNK) {
    const chunk = withoutEvent.slice(start, start + CROSS_DEVICE_HEAL_CHUNK);
    outcomes.push(...(await Promise.all(chunk.map((message) => heal(tools, message).catch(() => "skipped" as const)))));
  }
  const count = (outcome: Outcome) => outcomes.filter((other) => other === outcome).length;
  if (outcomes.length) {
    console.info(
      `[local-db] Cross-device heal: ${count("decrypted")} decrypted, ${count("enqueued")} enqueued, ${count("skipped")} skipped`,
    );
  }
  const isComplete = outcomes.length < CROSS_DEVICE_HEAL_LIMIT && !count("skipped");
  if (isComplete) await db.syncState.put({ key: MARKER, value: Date.now() });
}

async function findStuckMessages(db: ChatDatabase) {
  const unqueued: LocalMessage[] = [];
  const withoutEvent: LocalMessage[] = [];
  for (let last = 0, page; (page = await db.messages.where(":id").above(last).limit(PAGE).toArray()).length;) {
    last = page.at(-1)!.localId!;
    for (const message of page) {
      if (message.decryptionStatus !== "pending" || message.softDeleted || !message.eventId) continue;
      if (message.encryptedBody) unqueued.push(message);
      else if (message.content === ENCRYPTED_PLACEHOLDER && withoutEvent.length < CROSS_DEVICE_HEAL_LIMIT)
        withoutEvent.push(message);
    }
  }
  return { unqueued, withoutEvent };
}

async function heal({ db, changes, getDecrypter, fetchEvent }: RepairTools, message: LocalMessage): Promise<Outcome> {
  const { roomId } = message;
  const eventId = message.eventId!;
  const decrypter = await getDecrypter(roomId);
  const raw = decrypter && (await fetchEvent(roomId, eventId));
  if (!raw) return "skipped";
  try {
    const { body } = await decrypter.decryptEvent(raw);
    await changes.writeDecrypted(roomId, raw, body);
    return "decrypted";
  } catch {
    const encryptedBody = JSON.stringify(raw);
    await db.changeMessages(async () => {
      await db.messages.update(message.localId!, { encryptedBody });
      await addDecryptionJobs(db, [{ eventId, roomId, encryptedBody }]);
    });
    return "enqueued";
  }
}
