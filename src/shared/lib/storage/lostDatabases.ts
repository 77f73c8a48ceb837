/**
 * While a phone sleeps, Safari may end the process that keeps the databases of all pages. A page that was open can't reach
 * them any more: only a new start helps. It leaves the moment to the person, as some of what is typed ends with the page.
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

/** Without a connection it is offered for later. */
export async function reload(): Promise<void> {
  if (await isServerReachable()) return location.reload();
  offerReload();
  useToast().toast(translate("register.networkErrorHint"), "error", 5000); // covers the offer for a moment
}
