/** Reports which messages were visible on the page, and for how long. */
import type { BrowserContext } from "playwright";

interface Watcher {
  /** The page has received these messages. */
  onReceived(ids: string[]): void;
  /** All messages that are visible now, if only in part. */
  onVisible(ids: string[]): void;
  /** Messages that were mostly visible for a while, or that the user scrolled down past. */
  onSeen(ids: string[]): void;
  /** The user has scrolled past these messages, down or up. */
  onPassed(ids: string[]): void;
}

export async function watchScreen(profile: BrowserContext, watcher: Watcher): Promise<void> {
  await profile.exposeFunction("reportToWatcher", (what: keyof Watcher, ids: string[]) => watcher[what](ids));
  await profile.addInitScript(watch);
}

declare global {
  function reportToWatcher(what: keyof Watcher, ids: string[]): void;
}

/** Runs in the page before its own scripts. */
function watch(): void {
  const SEEN_AFTER_MS = 400;
  /** For so many frames after an input, the list scrolls because of the user. On a busy machine, that begins late. */
  const GESTURE_FRAMES = 50;

  const { fetch } = globalThis;
  globalThis.fetch = async (...request) => {
    const answer = await fetch(...request);
    if (!/_matrix\/client\/.*\/(sync|messages|context|event)\b/.test(answer.url)) return answer;
    const copy = answer.clone();
    const text = await copy.text().catch(() => "");
    const ids = Array.from(text.matchAll(/"event_id":"([^"]+)"/g), ([, id]) => id);
    if (ids.length) reportToWatcher("onReceived", ids);
    return answer;
  };

  let gesture = { frames: Infinity, isDown: false };
  const note = ({ target }: Event, isDown: boolean) => {
    if ((target as Element).closest?.("[role=log]")) gesture = { frames: 0, isDown };
  };
  addEventListener("wheel", (event) => note(event, event.deltaY > 0), { capture: true, passive: true });
  addEventListener("keydown", (event) => note(event, ["PageDown", "End"].includes(event.key)), { capture: true });

  /** In the last frame: all messages in the list, and the visible ones. */
  let listed: string[] = [];
  let visible: string[] = [];
  /** Since when each message has been mostly visible. */
  let mostlyVisibleSince = new Map<string, number>();
  let lastSeen = "";

  function checkFrame(): void {
    const scroller = document.querySelector("[role=log]");
    const isVisible =
      scroller && document.visibilityState === "visible" && getComputedStyle(scroller).visibility === "visible";
    const rows = isVisible ? [...scroller.querySelectorAll<HTMLElement>("[data-message-id]")] : [];
    const ids = rows.map((row) => row.dataset.messageId!);
    const area = scroller?.getBoundingClientRect();
    const parts = rows.map((row) => {
      const { top, bottom, height } = row.getBoundingClientRect();
      return (Math.min(bottom, area!.bottom) - Math.max(top, area!.top)) / Math.min(height, area!.height);
    });
    const now = performance.now();
    const nowVisible = ids.filter((_, i) => parts[i] > 0);
    if (`${nowVisible}` !== `${visible}`) reportToWatcher("onVisible", nowVisible);

    const mostlyVisible = ids.filter((_, i) => parts[i] > 0.6);
    mostlyVisibleSince = new Map(mostlyVisible.map((id) => [id, mostlyVisibleSince.get(id) ?? now]));
    const seen = mostlyVisible.filter((id) => now - mostlyVisibleSince.get(id)! > SEEN_AFTER_MS);
    if (`${seen}` !== lastSeen) reportToWatcher("onSeen", seen);
    lastSeen = `${seen}`;

    if (gesture.frames++ < GESTURE_FRAMES && nowVisible.length && visible.length) {
      const [first, last] = [listed.indexOf(visible[0]), listed.indexOf(visible.at(-1)!)];
      const [newFirst, newLast] = [listed.indexOf(nowVisible[0]), listed.indexOf(nowVisible.at(-1)!)];
      if (gesture.isDown && newFirst > first) reportToWatcher("onSeen", listed.slice(first, newFirst));
      if (newFirst > last) reportToWatcher("onPassed", listed.slice(last, newFirst));
      else if (newLast >= 0 && newLast < first) reportToWatcher("onPassed", listed.slice(newLast, first));
    }
    listed = ids;
    visible = nowVisible;
  }

  // after the frame was painted: before, the list may still correct its position
  const onFrame = () => {
    setTimeout(checkFrame);
    requestAnimationFrame(onFrame);
  };
  requestAnimationFrame(onFrame);
  reportToWatcher("onVisible", []);
}
