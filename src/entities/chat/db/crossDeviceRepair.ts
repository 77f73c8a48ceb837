/**
 * Earlier versions stored undecrypted messages without a decryption job, some even without their raw event. This repair
 * adds the jobs and fetches the missing events. It runs at each start until it has found and repaired all of them.
 */
import { ENCRYPTED_PLACEHOLDER, type LocalMessage } from "#entities/chat/types";
import type { ChatDatabase } from "./database";
import { addDecryptionJobs } from "./decryptionJobs";
import type { GetDecrypter } from "./decryptionWorker";
import type { EventWriter } from "./eventWriter";
import type { RawEvent } from "./writeEdits";

/** Key of the mark that the repair is complete. */
const MARKER = "cross_device_heal_v5";
/** Events fetched at one start. */
const CROSS_DEVICE_HEAL_LIMIT = 50;
/** Events fetched at the same time. */
const CROSS_DEVICE_HEAL_CHUNK = 5;
/** Messages are read in pages, so that other code can write in between. */
const PAGE_SIZE = 500;

export interface RepairTools {
  db: ChatDatabase;
  writer: Pick<EventWriter, "writeDecrypted">;
  getDecrypter: GetDecrypter;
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
    outcomes.push(
      ...(await Promise.all(chunk.map((message) => repairMessage(tools, message).catch(() => "skipped" as const)))),
    );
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
  let lastId = 0;
  for (;;) {
    const page = await db.messages.where(":id").above(lastId).limit(PAGE_SIZE).toArray();
    if (!page.length) return { unqueued, withoutEvent };
    lastId = page.at(-1)!.localId!;
    for (const message of page) {
      if (message.decryptionStatus !== "pending" || message.softDeleted || !message.eventId) continue;
      if (message.encryptedBody) unqueued.push(message);
      else if (message.content === ENCRYPTED_PLACEHOLDER && withoutEvent.length < CROSS_DEVICE_HEAL_LIMIT)
        withoutEvent.push(message);
    }
  }
}

async function repairMessage(
  { db, writer, getDecrypter, fetchEvent }: RepairTools,
  message: LocalMessage,
): Promise<Outcome> {
  const { roomId } = message;
  const eventId = message.eventId!;
  const decrypter = await getDecrypter(roomId);
  const raw = decrypter && (await fetchEvent(roomId, eventId));
  if (!raw) return "skipped";
  try {
    const { body } = await decrypter.decryptEvent(raw);
    await writer.writeDecrypted(roomId, raw, body);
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
