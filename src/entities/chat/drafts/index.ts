/** What the user has typed in each room but not sent. */
const PREFIX = "merelin-chat:draft:";
/** Earlier versions kept all drafts in one record: room id to text. */
const OLD_RECORD = "merelin-chat:drafts";

export function getDraft(roomId: string): string {
  migrateOldDrafts();
  return localStorage.getItem(PREFIX + roomId) ?? "";
}

export function saveDraft(roomId: string, text: string): void {
  migrateOldDrafts();
  if (text.trim()) localStorage.setItem(PREFIX + roomId, text);
  else removeDraft(roomId);
}

export const removeDraft = (roomId: string) => localStorage.removeItem(PREFIX + roomId);

function migrateOldDrafts(): void {
  const old = localStorage.getItem(OLD_RECORD);
  if (!old) return;
  localStorage.removeItem(OLD_RECORD);
  try {
    for (const [roomId, text] of Object.entries<string>(JSON.parse(old)))
      if (text.trim()) localStorage.setItem(PREFIX + roomId, text);
  } catch (error) {
    console.warn("[drafts] Old drafts cannot be read:", error);
  }
}
