/**
 * Random runs: a user taps, scrolls and leaves while the connection and the server fail. Then everything works again, and exactly the
 * messages count as read that were on the screen or that the user went past: by scrolling, with the button to the newest message, or
 * by sending. The read marker is one time for each chat, so a message counts only after all older ones. `readers.ts` has the rules.
 *
 * `SEEDS=17,200-299 npx vitest run --project page tests/reading` runs these seeds. Failed ones are repeated, until one has failed
 * `MAX_ATTEMPTS` times. The report has the log of each failed seed that hasn't succeeded since, even if it wasn't repeated.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { Locator, Page } from "playwright";
import { expect, inject, test, vi } from "vitest";
import { randomFrom } from "#shared/lib/testRandom";
import { useChromium } from "./chromium";
import { maxRead, newReader, type Chat, type Reader } from "./readers";
import { button, composer, sendMessage, setVisible } from "./steps";

useChromium();

const { SEEDS = "1-40", AT_ONCE = 5, MAX_ATTEMPTS = 3 } = process.env;
const seeds = SEEDS.split(",").flatMap((part) => {
  const [first, last = first] = part.split("-").map(Number);
  return Array.from({ length: last - first + 1 }, (_, i) => first + i);
});
/** Receipts may be sent late, or after a failure. */
const RECEIPT_TIMEOUT_MS = 20_000;
const quick = { timeout: 3000 };

/** Only a part of the chat list is rendered. A chat with a new message is at its top. */
async function rowOf(page: Page, { id }: Chat): Promise<Locator> {
  await page.mouse.move(100, 300);
  await page.mouse.wheel(0, -5000);
  return page.locator(`[data-room-id="${id}"]`);
}

async function countUnread(page: Page, chat: Chat): Promise<number> {
  const label = await (await rowOf(page, chat)).getAttribute("aria-label");
  return Number(/(\d+) unread/.exec(label!)?.[1] ?? 0);
}

/** The numbers of the messages for which `isIn` is true, such as "1–7, 12–12". */
const rangesOf = ({ texts }: Chat, isIn: (id: string) => boolean) =>
  texts
    .flatMap((id, i) => (isIn(id) && !(i && isIn(texts[i - 1])) ? [i] : []))
    .map((first) => {
      const length = texts.slice(first).findIndex((id) => !isIn(id));
      return `${first + 1}–${length < 0 ? texts.length : first + length}`;
    })
    .join(", ") || "none";

async function run(reader: Reader, seed: number): Promise<void> {
  const random = randomFrom(seed);
  const pick = <T>(list: readonly T[]) => list[random(list.length)];
  const { homeserver, profile } = reader;
  let { page } = reader;
  const [garden, harbour] = ["Garden", "Harbour"].map((name) => reader.newChat(`${name} ${seed}`));
  const chats = [garden, harbour];

  const startedAt = Date.now();
  const log: string[] = [];
  const note = (text: string) => log.push(`${((Date.now() - startedAt) / 1000).toFixed(1)} s  ${text}`);
  const noteState = () => {
    for (const chat of chats) {
      const visible = rangesOf(chat, (id) => reader.visible().includes(id));
      const mayBeRead = rangesOf(chat, (id) => chat.mayBeRead.has(id));
      note(`    ${chat.name}: visible ${visible}; may be read ${mayBeRead}; all ${chat.texts.length}`);
    }
  };
  /** Logs the user's action and carries it out. One that is not possible at the moment is skipped. */
  async function act(name: string, action: () => Promise<unknown>): Promise<void> {
    note(name);
    await action().catch((error: Error) => note(`  failed: ${error.message.split("\n")[0]}`));
  }
  async function write(chat: Chat, count: number): Promise<void> {
    note(`${count} texts are written in ${chat.name}`);
    await reader.write(chat, count);
  }

  let open = garden;
  const tap = (chat: Chat) =>
    act(`taps ${chat.name}`, async () => {
      await (await rowOf(page, chat)).click(quick);
      open = chat;
    });
  /** From above the unread messages, the button leads to them; otherwise to the end, past messages that are still to be loaded. */
  async function goToNewest(): Promise<void> {
    const countReceived = () => 1 + open.texts.findLastIndex(reader.isReceived);
    const received = countReceived();
    await button(page, /Return to latest/).waitFor({ timeout: 1000 });
    await button(page, /Return to latest/).click(quick);
    await sleep(700); // includes messages that arrive during the scroll
    if (!reader.visible().some((id) => open.texts.indexOf(id) >= received - 1)) return;
    reader.allowRead(open.texts.slice(0, countReceived()));
    open.minRead = Math.max(open.minRead, received);
  }
  /** Sending leads to the end, past all messages between. */
  async function answer(): Promise<void> {
    await composer(page).waitFor({ timeout: 1000 });
    const listed = await page
      .locator("[data-message-id]")
      .evaluateAll((rows) => rows.map((row) => (row as HTMLElement).dataset.messageId!));
    const [first] = reader.visible();
    const passed = first ? listed.slice(listed.indexOf(first)) : [];
    await sendMessage(page, "An answer");
    reader.requireRead(passed);
    await sleep(300); // the list may not have rendered all messages yet
    const from = first ? open.texts.findIndex((id) => passed.includes(id)) : 0;
    if (from >= 0) reader.allowRead(open.texts.slice(from).filter(reader.isReceived));
  }
  /** The answer is sent after messages that others write in the meantime. */
  async function answerOffline(): Promise<void> {
    await profile.setOffline(true);
    await answer().finally(async () => {
      await write(open, 1 + random(40));
      await profile.setOffline(false);
    });
  }
  async function turnWheel(): Promise<void> {
    const [turns, by] = [1 + random(6), pick([-400, 200, 400, 400])];
    note(`  ${turns} × ${by}`);
    await page.mouse.move(600, 300);
    for (let n = 0; n < turns; n++) {
      await page.mouse.wheel(0, by);
      await sleep(30 + random(100));
    }
  }
  async function pressKey(): Promise<void> {
    const key = pick(["PageUp", "PageDown", "PageDown", "End", "Home"]);
    note(`  ${key}`);
    await page.mouse.click(950, 300); // beside the texts and names
    await page.keyboard.press(key);
  }
  const look = () => act("looks", () => sleep(1000));
  const wheel = () => act("turns the wheel", turnWheel);
  const actions = [
    look,
    look,
    look,
    wheel,
    wheel,
    () => act("presses a key", pressKey),
    () => act("goes to the newest messages", goToNewest),
    () => act("answers", answer),
    () => act("answers offline", answerOffline),
    () => act("leaves the chat", () => page.keyboard.press("Escape")),
    () => act("loads the page again", () => page.reload()),
    () => tap(garden),
    () => tap(harbour),
  ];

  /** Each returns a function that ends the absence. */
  const absences = {
    "closes the page": async () => {
      await page.close();
      return async () => {
        reader.page = page = await profile.newPage();
        await page.goto(inject("page"));
      };
    },
    "hides the page": async () => {
      await setVisible(page, "hidden");
      return () => setVisible(page, "visible");
    },
    "is offline": async () => {
      await profile.setOffline(true);
      return () => profile.setOffline(false);
    },
    "is in the other chat": async () => {
      await tap(harbour);
      return async () => {};
    },
  };

  function addFault(): void {
    const [ms, times] = [300 + random(3000), 1 + random(4)];
    const request = pick([/\/sync/, /\/sync/, /\/messages/, /\/messages/, /\/(receipt|read_markers)/]);
    const isSlow = random(3) > 0;
    note(`${times} × ${isSlow ? `${ms} ms of waiting` : "error 502"} for ${request}`);
    if (isSlow) homeserver.delay(request, ms, times);
    else homeserver.fail(request, 502, "M_UNKNOWN", times);
  }

  /** Compares the receipts and the unread counts with what was on the screen. */
  async function findWrong(): Promise<string> {
    const wrong: string[] = [];
    for (const chat of chats) {
      const readByReceipt = await reader.countRead(chat);
      // until something is read, the count includes the invitation
      const readByList = Math.max(0, chat.texts.length - (await countUnread(page, chat)));
      const [min, max] = [chat.minRead, maxRead(chat)];
      if (Math.min(readByReceipt, readByList) < min || Math.max(readByReceipt, readByList) > max)
        wrong.push(
          `${chat.name}: ${min}${max > min ? ` to ${max}` : ""} of ${chat.texts.length} were read; by the receipt ${readByReceipt}, by the chat list ${readByList}`,
        );
    }
    return wrong.join("; ");
  }

  try {
    await write(garden, 1 + random(30));
    // the list would stop at the first text that arrives after the chat was opened
    await expect.poll(() => countUnread(page, garden)).toBeGreaterThanOrEqual(garden.texts.length);
    await (await rowOf(page, garden)).click();
    await vi.waitFor(async () => expect(await reader.countRead(garden)).toBe(garden.texts.length), { timeout: 60_000 });
    reader.requireRead(garden.texts);
    await write(harbour, 1 + random(40));

    for (let rounds = 1 + random(2); rounds > 0; rounds--) {
      if (random(2)) {
        await tap(harbour);
        await write(garden, random(9));
        await sleep(random(800));
      }
      const absence = pick(Object.keys(absences) as (keyof typeof absences)[]);
      note(absence);
      const endAbsence = await absences[absence]();
      await write(garden, 1 + random(pick([8, 80])));
      if (!random(3)) await write(harbour, 1 + random(30));
      for (let n = random(4); n > 0; n--) addFault();
      await sleep(random(500));
      await act("returns", endAbsence);
      await sleep(random(300));
      if (random(4)) await tap(garden);
      const meanwhile = random(3) ? undefined : sleep(random(2000)).then(() => write(garden, 1 + random(20)));
      for (let n = 1 + random(4); n > 0; n--) {
        await sleep(random(1000));
        await pick(actions)();
        noteState();
      }
      await meanwhile;
    }

    note("the faults end");
    homeserver.clearFaults();
    await page.mouse.move(500 + random(100), 300); // receipts are sent only after some input
    await sleep(3000);
    const end = Date.now() + RECEIPT_TIMEOUT_MS;
    for (let wrong = await findWrong(); wrong; wrong = await findWrong()) {
      if (Date.now() > end) throw new Error(wrong);
      await sleep(300);
    }
  } catch (error) {
    noteState();
    throw new Error([`SEEDS=${seed}  ${(error as Error).message}`, ...log].join("\n  "), { cause: error });
  }
}

test(
  "what was on the screen counts as read, and nothing else",
  { timeout: 240_000 + 30_000 * seeds.length },
  async () => {
    const failures = new Map<number, string>();
    /** Runs the waiting seeds one after the other. After a failure, it continues with a new reader. */
    async function runWaiting(waiting: number[]): Promise<void> {
      while (waiting.length) {
        const reader = await newReader();
        let seed = NaN;
        try {
          while (waiting.length) {
            seed = waiting.shift()!;
            await run(reader, seed);
            failures.delete(seed);
          }
        } catch (error) {
          failures.set(seed, (error as Error).message);
        } finally {
          await reader.end();
        }
      }
    }
    const waiting = [...seeds];
    await Promise.all(Array.from({ length: Math.min(Number(AT_ONCE), seeds.length) }, () => runWaiting(waiting)));
    // On a busy machine, messages may be rendered too late to tell what was on the screen. One run at a time is easier for it.
    for (const seed of failures.keys()) {
      for (let attempt = 2; attempt <= Number(MAX_ATTEMPTS) && failures.has(seed); attempt++) await runWaiting([seed]);
      if (failures.has(seed)) break; // more attempts could take longer than the test may, and then no log would be reported
    }
    expect([...failures.values()].join("\n\n")).toBe("");
  },
);
