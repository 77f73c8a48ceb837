/** Uploads profile pictures to the platform's image host. */
import { serverUrl, settings } from "#shared/config/settings";
import { ImageUploadError } from "#shared/lib/media/avatarImage";
import { sleep } from "#shared/lib/async/timeout";

const RETRY_DELAYS_MS = [500, 1500];
/** The time limit for all attempts together. */
const TIMEOUT_MS = 20_000;

interface UploadAnswer {
  success?: boolean;
  error?: string;
  data?: { ident?: string };
}

/**
 * Takes a data URL or its base64 part, and returns the URL of the picture. Retries when the network or the server
 * fails.
 */
export async function uploadImage(
  picture: string,
  { onRetry }: { onRetry?(attempt: number, failure: unknown): void } = {},
): Promise<string> {
  const base64 = picture.slice(picture.indexOf(",") + 1);
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  for (let attempt = 1; ; attempt++) {
    try {
      return await upload(base64, signal);
    } catch (failure) {
      const delay = RETRY_DELAYS_MS[attempt - 1];
      if (!delay || !isTransient(failure)) throw asUploadError(failure);
      onRetry?.(attempt, failure);
      await sleep(delay);
    }
  }
}

async function upload(file: string, signal: AbortSignal): Promise<string> {
  const host = serverUrl(settings.imageHost);
  const body = new URLSearchParams({ file, api_key: settings.imageHostKey });
  const response = await fetch(`${host}/up`, { method: "POST", body, signal });
  if (!response.ok) throw new ImageUploadError(`Upload failed: ${response.status}`, response.status);
  const answer = (await response.json().catch((error: Error) => {
    throw new ImageUploadError(`Upload response malformed: ${error.message}`);
  })) as UploadAnswer;
  if (!answer.success) throw new ImageUploadError(answer.error || "Upload failed");
  if (!answer.data?.ident) throw new ImageUploadError("No image identifier in upload response");
  return `${host}/i/${answer.data.ident}`;
}

const isTransient = (failure: unknown): boolean =>
  failure instanceof ImageUploadError
    ? (failure.status ?? 0) >= 500
    : !["AbortError", "TimeoutError"].includes((failure as Error).name);

const asUploadError = (failure: unknown): ImageUploadError =>
  failure instanceof ImageUploadError ? failure : new ImageUploadError((failure as Error).message || "Upload failed");
