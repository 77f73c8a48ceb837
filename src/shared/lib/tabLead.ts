/**
 * Work that only one tab may do at a time, such as sending what waits in a database that all tabs share. The tab that holds
 * the lock leads. The next one takes over when it closes, or when it can't do the work while another could.
 */
interface Work {
  start(): void;
  /** Another tab has taken over. */
  stop?(): void;
  /** Whether this tab could do the work now. */
  isAble?(): boolean;
}

interface Lead {
  won: boolean;
  works: Set<Work>;
  /** Ends the wait for the lock. */
  waiting: AbortController;
  release(): void;
  /** Joins the tabs: a question without content, and whether the one that leads is able. */
  channel?: BroadcastChannel;
  hear?: (isAble: boolean) => void;
}

/** A tab that is silent for longer was put to sleep by the system. */
const ANSWER_MS = 3000;

const leads = new Map<string, Lead>();

/**
 * Calls `start` once this tab leads for `name`: later, or never, or again after another tab had taken over. All users of a
 * name within one tab lead together. The returned function ends the claim; the tab steps back when all of them have.
 */
export function whenTabLeads(name: string, start: () => void, rest: Omit<Work, "start"> = {}): () => void {
  const lead = leads.get(name) ?? claim(name);
  const work: Work = { start, ...rest };
  lead.works.add(work);
  if (lead.won) queueMicrotask(() => lead.won && lead.works.has(work) && start());
  return () => {
    if (!lead.works.delete(work) || lead.works.size) return;
    leads.delete(name);
    lead.waiting.abort();
    lead.release();
    lead.channel?.close();
  };
}

/** For a tab that is able while work waits: takes over, unless the one that leads is able too. */
export async function leadIfOthersCannot(name: string): Promise<void> {
  const lead = leads.get(name);
  if (!lead?.channel || lead.won) return;
  const isLeaderAble = await new Promise<boolean>((resolve) => {
    lead.hear = resolve;
    setTimeout(() => resolve(false), ANSWER_MS);
    lead.channel!.postMessage(undefined);
  });
  if (isLeaderAble || lead.won || lead.waiting.signal.aborted) return;
  lead.waiting.abort();
  request(name, lead, true);
}

function claim(name: string): Lead {
  const lead: Lead = { won: false, works: new Set(), waiting: new AbortController(), release: () => {} };
  leads.set(name, lead);
  // Without locks there is no telling: each tab leads.
  if (!globalThis.navigator?.locks) {
    queueMicrotask(() => void hold(lead));
    return lead;
  }
  const channel = (lead.channel = new BroadcastChannel(`lead:${name}`));
  channel.onmessage = ({ data }: MessageEvent<boolean | undefined>) => {
    if (data !== undefined) lead.hear?.(data);
    else if (lead.won) channel.postMessage([...lead.works].every(({ isAble }) => isAble?.() ?? true));
  };
  request(name, lead);
  return lead;
}

function hold(lead: Lead): Promise<void> {
  return new Promise((release) => {
    lead.release = release;
    lead.won = true;
    for (const { start } of lead.works) start();
  });
}

/** Waits for the lock, or takes it away. */
function request(name: string, lead: Lead, steal = false): void {
  const { signal } = (lead.waiting = new AbortController());
  const options = steal ? { steal } : { signal }; // browsers refuse both
  navigator.locks
    .request(name, options, () => (signal.aborted ? undefined : hold(lead)))
    .catch((error) => {
      if (signal.aborted) return;
      if (!lead.won) return console.error("[tabLead] no lock:", error);
      lead.won = false;
      for (const { stop } of lead.works) stop?.();
      request(name, lead);
    });
}
