/** Profile pictures lie on the platform's image host, where every client can load them. */
import { serverUrl, settings } from "#shared/config/settings";
import { ImageUploadError } from "#shared/lib/media/avatarImage";
import { sleep } from "#shared/lib/async/timeout";

const PAUSES_MS = [500, 1500];
/** For all attempts together: a host that is silent now will be in a minute. */
const LIMIT_MS = 20_000;

interface UploadAnswer {
  success?: boolean;
  error?: string;
  data?: { ident?: string };
}

/** Takes a data URL or its base64 part, and gives the picture's address. Tries again when network or server fail. */
export async function uploadImage(
  picture: string,
  { onRetry }: { onRetry?(attempt: number, failure: unknown): void } = {},
): Promise<string> {
  const base64 = picture.slice(picture.indexOf(",") + 1);
  const signal = AbortSignal.timeout(LIMIT_MS);
  for (let attempt = 1; ; attempt++) {
    try {
      return await upload(base64, signal);
    } catch (failure) {
      const pause = PAUSES_MS[attempt - 1];
      if (!pause || !isPassing(failure)) throw asUploadError(failure);
      onRetry?.(attempt, failure);
      await sleep(pause);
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

const isPassing = (failure: unknown): boolean =>
  failure instanceof ImageUploadError
    ? (failure.status ?? 0) >= 500
    : !["AbortError", "TimeoutError"].includes((failure as Error).name);

const asUploadError = (failure: unknown): ImageUploadError =>
  failure instanceof ImageUploadError ? failure : new ImageUploadError((failure as Error).message || "Upload failed");
