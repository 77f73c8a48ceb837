import type { FileInfo, LocalMessage, PollInfo, Reactions } from "#entities/chat/types";
import type { ChatDatabase } from "./database";

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

export async function updateByEventId(
  db: ChatDatabase,
  eventId: string,
  change: (row: LocalMessage) => boolean | void,
): Promise<number> {
  let changed = 0;
  await db.messages
    .where("eventId")
    .equals(eventId)
    .modify((row) => {
      if (change(row) === false) return false;
      changed++;
    });
  return changed;
}

/** Equal reactions are not written again. */
export async function changeReactions(
  db: ChatDatabase,
  eventId: string,
  change: (reactions: Reactions) => Reactions,
): Promise<void> {
  await updateByEventId(db, eventId, (row) => {
    const reactions = change(row.reactions ?? {});
    if (isSame(row.reactions ?? {}, reactions)) return false;
    row.reactions = reactions;
  });
}

/** Replaces the reactions, also by none. */
export async function updateReactions(db: ChatDatabase, eventId: string, reactions: Reactions): Promise<void> {
  await changeReactions(db, eventId, () => reactions);
}

export async function updateFileInfo(db: ChatDatabase, eventId: string, fileInfo: FileInfo): Promise<void> {
  await updateByEventId(db, eventId, (row) => {
    row.fileInfo = fileInfo;
    delete row.localBlobUrl;
  });
}

export async function updatePollInfo(db: ChatDatabase, eventId: string, pollInfo: PollInfo): Promise<void> {
  await updateByEventId(db, eventId, (row) => void (row.pollInfo = pollInfo));
}
