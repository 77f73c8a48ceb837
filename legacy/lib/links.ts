import { isKnownPicture } from "../../src/shared/lib/imageUrl.ts";

/** A picture as video servers of the platform keep it. */
const SERVER_PICTURE = /images\/[\da-f]{32}\/[\da-f]{32}-original\.jpg/;

/** Whether a picture that a post names may be shown: one of the page itself, of a known host or of a video server. */
export function checkIfAllowedImage(address?: string | null): boolean {
  if (!address) return false;
  if (address.startsWith("data:")) return true;
  const url = URL.parse(address, globalThis.location?.href);
  return (
    !url || url.origin === globalThis.location?.origin || SERVER_PICTURE.test(url.pathname) || isKnownPicture(url.href)
  );
}
