import type { MatrixClientService } from "#entities/chat/matrix/index";

/** Tells the home server the account's name when it differs from the one told last. */
export function pushDisplayName(address: string, name: string | undefined, service: MatrixClientService): void {
  const key = `dsname_${address}`;
  if (!name || localStorage.getItem(key) === name) return;
  service.setDisplayName(name).then(
    () => service.isReady() && localStorage.setItem(key, name), // not after a logout
    (error: unknown) => console.warn("[profile] setDisplayName failed:", error),
  );
}
