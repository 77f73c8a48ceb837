/**
 * Work that only one tab may do at a time, such as sending what waits in a database that all tabs share. The tab that holds
 * the lock leads; when it closes, the next one takes over.
 */
interface Lead {
  won: boolean;
  starts: Set<() => void>;
  abort: AbortController;
  release(): void;
}

const leads = new Map<string, Lead>();

/**
 * Calls `start` once this tab leads for `name`: later, or never. All users of a name within one tab lead together. The
 * returned function ends the claim; the tab steps back when all of them have.
 */
export function whenTabLeads(name: string, start: () => void): () => void {
  const lead = leads.get(name) ?? claim(name);
  lead.starts.add(start);
  if (lead.won) queueMicrotask(() => lead.starts.has(start) && start());
  return () => {
    if (!lead.starts.delete(start) || lead.starts.size) return;
    leads.delete(name);
    lead.abort.abort();
    lead.release();
  };
}

function claim(name: string): Lead {
  const lead: Lead = { won: false, starts: new Set(), abort: new AbortController(), release: () => {} };
  leads.set(name, lead);
  const hold = () =>
    new Promise<void>((release) => {
      lead.release = release;
      lead.won = true;
      for (const start of lead.starts) start();
    });
  // Without locks there is no telling: each tab leads.
  if (!globalThis.navigator?.locks) queueMicrotask(hold);
  else
    navigator.locks.request(name, { signal: lead.abort.signal }, hold).catch((error) => {
      if (!lead.abort.signal.aborted) console.error("[tabLead] no lock:", error);
    });
  return lead;
}
