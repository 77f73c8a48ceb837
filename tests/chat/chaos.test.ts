/**
 * Chaos tests: two users write, edit and delete messages while random faults happen, such as a closed page or a stopped server.
 * After the faults end, each message must exist exactly once in its last version, and both users must see the same. The seed of a
 * run determines its faults.
 *
 * `CHAOS=200 npx vitest run --project chat chaos` makes 200 new runs; `CHAOS_SEED=17` repeats one that failed.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import type { DisplayMessage } from "#entities/chat/types";
import { randomFrom } from "#shared/lib/testRandom";
import { startDevnet, type Devnet } from "../../devnet/main";
import { useChromium } from "../chromium";
import { act, directRoom, messagesOf, newPerson, openChat, type Person } from "./person";

useChromium();

const TEXTS = 5;
const SPAN_MS = 1500;
const RUNS_AT_ONCE = process.env.CHAOS ? 8 : 4; // new runs spend most of their time waiting

const { CHAOS, CHAOS_SEED } = process.env;
/** New runs can also have requests without a response, whose timeout takes minutes. */
const quickSeeds = [1, 2, 3, 4, 5, 6, 7, 8];
const newSeeds = Array.from({ length: Number(CHAOS ?? 0) }, () => 100 + Math.floor(Math.random() * 1e9));
const seeds = CHAOS_SEED ? [Number(CHAOS_SEED)] : CHAOS ? newSeeds : quickSeeds;

interface Writer extends Person {
  /** The allowed final versions of each text; "" if deleted. There are several if the page closed during a change. */
  texts: Map<string, string[]>;
  /** The last fault of the writer's page. They run one after the other, since a page can't be loaded while offline. */
  fault: Promise<void>;
}

/** Sends, edits or deletes a text. `result` is the expected version. */
async function change(writer: Writer, text: string, result: string, work: () => Promise<unknown>) {
  while (writer.page.isClosed()) await sleep(10);
  try {
    await work();
    writer.texts.set(text, [result]);
  } catch {
    writer.texts.set(text, [...(writer.texts.get(text) ?? [""]), result]);
  }
}

async function write(writer: Writer, roomId: string, text: string, random: (limit: number) => number) {
  const [isReply, replyIndex, laterChange] = [random(3) === 0, random(100), random(5)];
  await change(writer, text, text, async () => {
    const all = isReply ? (await messagesOf(writer, roomId)).filter(({ type }) => type === "text") : [];
    await act(writer, "sendText", roomId, text, { replyTo: all[replyIndex % all.length] });
  });
  const find = async () => (await messagesOf(writer, roomId)).find(({ content }) => content === text)!;
  if (laterChange === 0) {
    const edited = `${text} edited`;
    await change(writer, text, edited, async () => act(writer, "editText", await find(), edited));
  }
  if (laterChange === 1)
    await change(writer, text, "", async () => act(writer, "removeMessages", [await find()], true));
}

/** Opens the conversation, and again after each reload of the page. */
async function show({ page }: Writer, roomId: string) {
  const open = async () => {
    await page.waitForFunction(() => globalThis.engine);
    await act({ page }, "open", roomId);
  };
  page.on("load", () => void open().catch(() => {})); // it may be closed again
  await open();
}

interface Setup {
  isQuick: boolean;
  net: Devnet;
  roomId: string;
  writers: Writer[];
}

/** Chooses a random fault. Returns its description and a function that causes it. */
function planFault(
  { isQuick, net, roomId, writers }: Setup,
  random: (limit: number) => number,
): [string, () => unknown] {
  const { homeserver } = net.controls;
  const writer = writers[random(2)];
  const { name, profile, address } = writer;
  const userId = `@${Buffer.from(address).toString("hex")}:${net.settings.matrixServerName}`;
  const ms = random(1000);
  const times = 1 + random(3);
  const request = [/PUT .*\/send\//, /PUT .*\/(send|state)\//, /\/sync/, /./][random(4)];
  const runExclusive = (work: () => Promise<void>) => () => (writer.fault = writer.fault.then(work));

  const closePage = runExclusive(async () => {
    await writer.page.close();
    await sleep(ms);
    writer.page = await openChat(profile);
    void show(writer, roomId).catch(() => {});
  });
  const cutNetwork = runExclusive(async () => {
    await profile.setOffline(true);
    await sleep(ms);
    await profile.setOffline(false);
  });
  const changeTab = runExclusive(async () => {
    const { page } = writer;
    writer.page = await openChat(profile);
    void show(writer, roomId).catch(() => {});
    await sleep(ms);
    await page.close();
  });
  const stopServer = async () => {
    await Promise.all([homeserver.stopPort("main"), homeserver.stopPort("mirror")]);
    await sleep(ms);
    await Promise.all([homeserver.startPort("main"), homeserver.startPort("mirror")]);
  };
  const faults: [string, () => unknown][] = [
    [`${name}'s page is closed for ${ms} ms`, closePage],
    [`${name} has no network for ${ms} ms`, cutNetwork],
    [`the server stops for ${ms} ms`, stopServer],
    [`${name} is signed out by the server`, () => homeserver.expireTokens(userId)],
    [`${times} × no answer to ${request}`, () => homeserver.dropAnswer(request, times)],
    [`${times} × error 502 for ${request}`, () => homeserver.fail(request, 502, "M_UNKNOWN", times)],
    [`${times} × "too fast" for ${request}`, () => homeserver.fail(request, 429, "M_LIMIT_EXCEEDED", times)],
    [`${times} × ${ms} ms of waiting for ${request}`, () => homeserver.delay(request, ms, times)],
  ];
  if (!isQuick) {
    faults.push([`silence for ${request}`, () => homeserver.hang(request)]);
    faults.push(["only the mirror is left", () => homeserver.stopPort("main")]);
    faults.push([`${name} goes on in another tab, ${ms} ms before closing the first`, changeTab]);
  }
  return faults[random(faults.length)];
}

const asLine = ({ id, content, edited, deleted, replyTo }: DisplayMessage) =>
  [id, content, edited && "(edited)", deleted && "(deleted)", replyTo && `to ${replyTo.id}`].filter(Boolean).join(" ");

async function expectAllTexts({ roomId, writers }: Setup) {
  const [here, there] = await Promise.all(writers.map((writer) => messagesOf(writer, roomId)));
  const texts = here.filter(({ type }) => type === "text");
  for (const { name, address, texts: wanted } of writers) {
    const shown = texts.filter(({ senderId, deleted }) => senderId === address && !deleted).map((one) => one.content);
    const expected = [...wanted.values()].map(
      (ends) => ends.find((end) => shown.includes(end)) ?? (ends.includes("") ? "" : ends[0]),
    );
    expect(shown, `${name}'s texts`).toEqual(expected.filter(Boolean));
  }
  const [first, second] = [here, there].map((messages) => messages.filter(({ type }) => type === "text").map(asLine));
  expect(second, [first, second].map((lines) => lines.join("\n")).join("\n\n")).toEqual(first);
  expect(texts.filter(({ status }) => status !== "sent")).toEqual([]);
}

async function conversation(anna: Person, ben: Person) {
  const roomId = await directRoom(anna, ben);
  expect(await directRoom(ben, anna)).toBe(roomId);
  return roomId;
}

/** In a group, all members publish a key before the first message. */
async function group(anna: Person, ben: Person) {
  const roomId = await act(anna, "createGroup", "Garden", [ben.address]);
  await act(ben, "join", roomId);
  return roomId;
}

async function run(seed: number) {
  const random = randomFrom(seed);
  const isQuick = quickSeeds.includes(seed);
  const net = await startDevnet();
  const log: string[] = [];
  const at = async (pause: number, name: string, work: () => unknown) => {
    await sleep(pause);
    log.push(name);
    await work();
  };
  const people = await Promise.all([newPerson(net, "Anna"), newPerson(net, "Ben")]);
  try {
    const writers = people.map((one): Writer => ({ ...one, texts: new Map(), fault: Promise.resolve() }));
    const [anna, ben] = writers;
    const setup = { isQuick, net, writers, roomId: await (random(2) ? conversation : group)(anna, ben) };
    for (const writer of writers) await show(writer, setup.roomId);

    const faults = Array.from({ length: 2 + random(4) }, () => at(random(SPAN_MS), ...planFault(setup, random)));
    const writing = writers.map(async (writer) => {
      const ownRandom = randomFrom(random(1e9));
      const pauses = Array.from({ length: TEXTS }, () => random((2 * SPAN_MS) / TEXTS));
      for (const [i, pause] of pauses.entries()) {
        const text = `${writer.name} ${i + 1}`;
        await at(pause, text, () => write(writer, setup.roomId, text, ownRandom));
      }
    });
    await Promise.all([...faults, ...writing]);
    net.controls.homeserver.clearFaults();
    await vi.waitFor(() => expectAllTexts(setup), { timeout: 200_000, interval: 100 });
  } catch (error) {
    throw new Error([`CHAOS_SEED=${seed}: ${error}`, ...log].join("\n  "), { cause: error });
  } finally {
    await Promise.all(people.map(({ profile }) => profile.close()));
    await net.close();
  }
}

test("messages survive random faults", { timeout: 200_000 + 60_000 * seeds.length }, async () => {
  const waiting = [...seeds];
  const failures: string[] = [];
  const work = async () => {
    for (let seed = waiting.shift(); seed !== undefined; seed = waiting.shift())
      await run(seed).catch((error: Error) => failures.push(error.message));
  };
  await Promise.all(Array.from({ length: RUNS_AT_ONCE }, work));
  expect(failures.join("\n\n")).toBe("");
});
