import { onChatStart } from "#entities/auth/index";
import { getChatDb } from "#entities/chat/kit/index";
import { collectTelemetry, DEVICE_RECORD } from "#shared/native/deviceFacts";

async function storeRecord(): Promise<void> {
  const { syncState } = getChatDb().db; // before anything is awaited: it is that of the account which has started
  const record = JSON.stringify(await collectTelemetry());
  console.info("[Telemetry]", record);
  await syncState.put({ key: DEVICE_RECORD, value: record });
}

/** Keeps in each account's database what phone this is. The returned function ends that. */
export const keepDeviceRecord = (): (() => void) =>
  onChatStart({
    ready: () => void storeRecord().catch((error: unknown) => console.warn("[Telemetry] Collection failed:", error)),
  });
