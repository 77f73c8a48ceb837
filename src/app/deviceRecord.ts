import { onChatStart } from "#entities/auth/index";
import { getChatDb } from "#entities/chat/kit/index";
import { collectTelemetry, DEVICE_RECORD } from "#shared/native/deviceFacts";

async function storeRecord(): Promise<void> {
  const { syncState } = getChatDb().db; // read before any `await`, while it belongs to the account that has started
  const record = JSON.stringify(await collectTelemetry());
  console.info("[Telemetry]", record);
  await syncState.put({ key: DEVICE_RECORD, value: record });
}

/** Stores the phone's properties in the database of each account that starts. Returns a function that stops this. */
export const keepDeviceRecord = (): (() => void) =>
  onChatStart({
    ready: () => void storeRecord().catch((error: unknown) => console.warn("[Telemetry] Collection failed:", error)),
  });
