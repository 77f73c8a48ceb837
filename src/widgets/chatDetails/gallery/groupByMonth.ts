export interface Month<Item> {
  label: string;
  items: Item[];
}

const month = new Intl.DateTimeFormat([], { month: "long", year: "numeric" });

/** The newest month first. */
export function groupByMonth<Item extends { timestamp: number }>(items: readonly Item[]): Month<Item>[] {
  const months: Month<Item>[] = [];
  for (const item of [...items].sort((a, b) => b.timestamp - a.timestamp)) {
    const label = month.format(item.timestamp);
    if (months.at(-1)?.label !== label) months.push({ label, items: [] });
    months.at(-1)!.items.push(item);
  }
  return months;
}
