/**
 * Safari keeps a page that was left, for whoever goes back, and with it what it was doing in its databases: until then no other
 * page could use them. Firefox keeps what its workers were doing there. So that ends, as with a page that is closed, and whoever
 * comes back gets a new page.
 */
import { reload } from "./lostDatabases";

/** Each ends what may be using a database just now. What a worker does there is entered by whoever asks for it. */
export const databaseWork = new Set<() => void>();

function noteTransactions(): void {
  const { transaction } = IDBDatabase.prototype;
  IDBDatabase.prototype.transaction = function (...args) {
    const begun = transaction.apply(this, args);
    let isCutOff = false;
    const end = () => {
      begun.abort();
      isCutOff = true;
    };
    // the code behind it hears nothing more: it would tell of a failure, and drop what it has noted for the next page
    const hush = (event: Event) => isCutOff && event.stopImmediatePropagation();
    for (const news of ["success", "error", "abort"]) begun.addEventListener(news, hush, { capture: true });
    for (const over of ["complete", "abort"]) begun.addEventListener(over, () => databaseWork.delete(end));
    databaseWork.add(end);
    return begun;
  };
}

/** To be called before the page uses a database. */
export function abortDatabaseWorkOnPageHide(): void {
  if (navigator.vendor.startsWith("Apple")) noteTransactions();
  let isCutOff = false;
  addEventListener("pagehide", ({ persisted }) => {
    if (!persisted) return;
    for (const end of databaseWork)
      try {
        end();
        isCutOff = true;
      } catch {} // it is being written already, which needs no page
  });
  addEventListener("pageshow", () => {
    if (isCutOff) void reload();
  });
}
