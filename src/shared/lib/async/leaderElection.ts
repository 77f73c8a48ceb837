/**
 * Leader election among the tabs of a site, for work that only one of them may do, such as sending the messages of the shared
 * outbox. The leader holds a lock. Another tab takes over when the leader closes, or when the leader can't do the work and that
 * tab can.
 */
interface Job {
  start(): void;
  /** Another tab has become the leader. */
  stop?(): void;
  /** Whether this tab could do the work now; true by default. */
  isAble?(): boolean;
}

interface Candidacy {
  isLeader: boolean;
  jobs: Set<Job>;
  /** Aborts the wait for the lock. */
  lockRequest: AbortController;
  releaseLock(): void;
  /** An empty message asks the leader whether it is able to work; it answers with a boolean. */
  channel?: BroadcastChannel;
  onAnswer?: (isLeaderAble: boolean) => void;
}

/** The system has suspended a leader that takes longer to answer. */
const ANSWER_TIMEOUT_MS = 3000;

const candidacies = new Map<string, Candidacy>();

/**
 * Calls `start` whenever this tab becomes the leader for `name`, which may be never. All jobs with the same name in one tab share its
 * candidacy. The returned function removes the job; without any job, the tab gives up the lead.
 */
export function runAsLeader(name: string, start: () => void, options: Omit<Job, "start"> = {}): () => void {
  const candidacy = candidacies.get(name) ?? createCandidacy(name);
  const job: Job = { start, ...options };
  candidacy.jobs.add(job);
  if (candidacy.isLeader) queueMicrotask(() => candidacy.isLeader && candidacy.jobs.has(job) && start());
  return () => {
    if (!candidacy.jobs.delete(job) || candidacy.jobs.size) return;
    candidacies.delete(name);
    candidacy.lockRequest.abort();
    candidacy.releaseLock();
    candidacy.channel?.close();
  };
}

/** Makes this tab the leader if the present one can't do the work. Call it only in a tab that can, while there is work. */
export async function replaceUnableLeader(name: string): Promise<void> {
  const candidacy = candidacies.get(name);
  if (!candidacy?.channel || candidacy.isLeader) return;
  const isLeaderAble = await new Promise<boolean>((resolve) => {
    candidacy.onAnswer = resolve;
    setTimeout(() => resolve(false), ANSWER_TIMEOUT_MS);
    candidacy.channel!.postMessage(undefined);
  });
  if (isLeaderAble || candidacy.isLeader || candidacy.lockRequest.signal.aborted) return;
  candidacy.lockRequest.abort();
  requestLock(name, candidacy, true);
}

function createCandidacy(name: string): Candidacy {
  const candidacy: Candidacy = {
    isLeader: false,
    jobs: new Set(),
    lockRequest: new AbortController(),
    releaseLock: () => {},
  };
  candidacies.set(name, candidacy);
  // In a browser without locks, every tab is the leader.
  if (!globalThis.navigator?.locks) {
    queueMicrotask(() => void lead(candidacy));
    return candidacy;
  }
  const channel = (candidacy.channel = new BroadcastChannel(`lead:${name}`));
  channel.onmessage = ({ data }: MessageEvent<boolean | undefined>) => {
    if (data !== undefined) candidacy.onAnswer?.(data);
    else if (candidacy.isLeader) channel.postMessage([...candidacy.jobs].every(({ isAble }) => isAble?.() ?? true));
  };
  requestLock(name, candidacy);
  return candidacy;
}

/** The lock is held until the promise resolves. */
function lead(candidacy: Candidacy): Promise<void> {
  return new Promise((resolve) => {
    candidacy.releaseLock = resolve;
    candidacy.isLeader = true;
    for (const { start } of candidacy.jobs) start();
  });
}

function requestLock(name: string, candidacy: Candidacy, steal = false): void {
  const { signal } = (candidacy.lockRequest = new AbortController());
  const options = steal ? { steal } : { signal }; // browsers reject the combination
  navigator.locks
    .request(name, options, () => (signal.aborted ? undefined : lead(candidacy)))
    .catch((error) => {
      if (signal.aborted) return;
      if (!candidacy.isLeader) return console.error("[leaderElection] no lock:", error);
      // Another tab has stolen the lock.
      candidacy.isLeader = false;
      for (const { stop } of candidacy.jobs) stop?.();
      requestLock(name, candidacy);
    });
}
