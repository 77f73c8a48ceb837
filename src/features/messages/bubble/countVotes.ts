import type { PollInfo } from "#entities/chat/types";

/** Each voter counts once, for the first answer in whose list they are. */
export function countVotes({ votes }: PollInfo): { total: number; percent(optionId: string): number } {
  const voters = new Set<string>();
  const counts = new Map<string, number>();
  for (const [optionId, addresses] of Object.entries(votes)) {
    const before = voters.size;
    for (const address of addresses) voters.add(address);
    counts.set(optionId, voters.size - before);
  }
  const total = voters.size;
  return { total, percent: (id) => (total ? Math.round((100 * (counts.get(id) ?? 0)) / total) : 0) };
}
