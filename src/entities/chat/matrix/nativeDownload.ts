import type { MediaRequest } from "./mediaRequest";

/** Downloads files through the phone shell while requests go through Tor. */
export interface NativeDownload {
  isWanted(): boolean;
  download(request: MediaRequest, onPercent: (percent: number) => void): Promise<Blob>;
}

let registered: NativeDownload | undefined;

/** Called once by the transport when the application starts. */
export function registerNativeDownload(download: NativeDownload): void {
  registered = download;
}

export const nativeDownload = (): NativeDownload | undefined => (registered?.isWanted() ? registered : undefined);
