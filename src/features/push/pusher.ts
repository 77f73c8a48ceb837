/** Registers this phone at the home server as a receiver of push notifications. */
import type { IPusherRequest } from "matrix-js-sdk";
import type { ChatStore } from "#entities/chat/store/index";
import { serverUrl } from "#shared/config/settings";
import { MATRIX_HOSTS } from "#entities/chat/identifiers";
import { useStoredValue } from "#shared/lib/storage/storedValue";
import { sleep } from "#shared/lib/async/timeout";
import { isIOS } from "#shared/native/platform";
import { storeIfSpace } from "#shared/lib/storage/storageQuota";

const MAX_ATTEMPTS = 3;
/** Key for the last failed registration. It is stored for diagnosis until this phone is registered. */
const DEAD_LETTER = "push_pusher_dead_letter";

const pusher = (app_id: string, device_display_name: string, pushkey: string): IPusherRequest => ({
  app_id,
  device_display_name,
  pushkey,
  kind: "http",
  app_display_name: "Kavro Chat",
  lang: "en",
  data: { url: `${serverUrl(MATRIX_HOSTS[0])}/_matrix/push/v1/notify` },
});

async function setPusher({ service }: ChatStore, record: IPusherRequest): Promise<void> {
  if (!service.client) throw new Error("no connection");
  await service.client.setPusher(record);
  const { app_id, pushkey } = record;
  const registered = useStoredValue<string>(`push_key:${app_id}`);
  if (registered.value === pushkey) return;
  registered.setLSValue(pushkey);
  // removes only this phone's old key, since others belong to the account's other phones
  if (registered.value)
    await service.client
      .removePusher(registered.value, app_id)
      .catch((error: unknown) => console.warn("[PushService] Could not clean stale pushers:", error));
}

/** Never rejects. Returns whether the phone is registered. */
export async function registerPusher(chat: ChatStore, token: string): Promise<boolean> {
  const record = isIOS ? pusher("kavroios", "iOS", token) : pusher("kavroandroid", "Android", token);
  let failure: unknown;
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
    if (chat.closeSignal.aborted) return false;
    try {
      await setPusher(chat, record);
      if (attempt > 1) console.info(`[PushService] Pusher registered on attempt ${attempt}`);
      if (localStorage.getItem(DEAD_LETTER)?.includes(JSON.stringify(token))) localStorage.removeItem(DEAD_LETTER);
      return true;
    } catch (error) {
      failure = error;
      console.warn(`[PushService] setPusher attempt ${attempt}/${MAX_ATTEMPTS} failed:`, error);
      if (attempt < MAX_ATTEMPTS) await sleep(1000 * 2 ** (attempt - 1));
    }
  }
  console.error("[PushService] Pusher registration failed permanently:", failure);
  storeIfSpace(DEAD_LETTER, JSON.stringify({ token, at: Date.now(), error: String(failure) }));
  return false;
}

/** For calls to an iPhone. Never rejects. */
export async function registerVoipPusher(chat: ChatStore, token: string): Promise<void> {
  if (chat.service.client)
    await setPusher(chat, pusher("kavroios.voip", "iOS (VoIP)", token)).catch((error: unknown) =>
      console.warn("[PushService] Failed to register VoIP pusher:", error),
    );
}
