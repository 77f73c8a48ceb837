/**
 * Browsers keep a page that the user has left in their back/forward cache. Safari keeps its open database transactions, too, and
 * Firefox those of its workers: they would block the databases for every other page. So they are aborted when the page is left,
 * and the page reloads if the user comes back to it.
 */
import { reload } from "./lostDatabases";

/** Functions that abort running database work. Callers of a worker add one for the worker's transactions. */
export const databaseWork = new Set<() => void>();

function trackTransactions(): void {
  const { transaction } = IDBDatabase.prototype;
  IDBDatabase.prototype.transaction = function (...args) {
    const running = transaction.apply(this, args);
    let isAborted = false;
    const abort = () => {
      running.abort();
      isAborted = true;
    };
    // the caller must not learn of it: it would report a failure, and discard data that the reloaded page needs
    const suppress = (event: Event) => isAborted && event.stopImmediatePropagation();
    for (const type of ["success", "error", "abort"]) running.addEventListener(type, suppress, { capture: true });
    for (const type of ["complete", "abort"]) running.addEventListener(type, () => databaseWork.delete(abort));
    databaseWork.add(abort);
    return running;
  };
}

/** Must be called before the page uses a database. */
export function abortDatabaseWorkOnPageHide(): void {
  if (navigator.vendor.startsWith("Apple")) trackTransactions();
  let needsReload = false;
  addEventListener("pagehide", ({ persisted }) => {
    if (!persisted) return;
    for (const abort of databaseWork)
      try {
        abort();
        needsReload = true;
      } catch {} // the transaction is committing, and ends without the page
  });
  addEventListener("pageshow", () => {
    if (needsReload) void reload();
  });
}
