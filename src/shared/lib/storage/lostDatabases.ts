/**
 * While a phone sleeps, Safari may end the process that holds the databases of all pages. An open page can use them again
 * only after a reload. The user chooses when to reload, since it can discard unsent text.
 */
import { translate } from "#shared/i18n/index";
import { isServerReachable } from "../loading/chunkErrors";
import { useToast } from "../page/toast";

export function offerReloadIfDatabasesLost(error: unknown): void {
  if (String(error).includes("Database server lost")) offerReload();
}

function offerReload(): void {
  const button = { label: translate("tor.reload"), run: () => void reload() };
  useToast().lastingToast(translate("boot.databasesLost"), "error", button);
}

/** Reloads the page. Without a connection, that would show the browser's error page, so the offer stays for later. */
export async function reload(): Promise<void> {
  if (await isServerReachable()) return location.reload();
  offerReload();
  useToast().toast(translate("register.networkErrorHint"), "error", 5000); // replaces the offer for 5 s
}
