import { desktopIpc } from "#entities/platform/node/desktop/ipc";

/** Shows the sum of all counters on the desktop shell's icon. */
export function createBadgeCounter() {
  const storage: Record<string, number> = {};
  return {
    storage,
    notifications(count: number, marker: string): void {
      if (!desktopIpc) return;
      storage[marker] = count;
      const sum = Object.values(storage).reduce((all, one) => all + one, 0) || null;
      desktopIpc.send("update-badge", sum);
      desktopIpc.send("update-badge-tray", sum);
    },
  };
}
