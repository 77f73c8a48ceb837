/**
 * Short runs in which everything that can go wrong does, at moments that a seed decides. Then all is well again: every text
 * that was taken is there exactly once, as its writer last wanted it, and both sides read the same conversation.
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
/** In new runs requests may also stay without an answer, which counts as a failure after minutes only. */
const quickSeeds = [1, 2, 3, 4, 5, 6, 7, 8];
const newSeeds = Array.from({ length: Number(CHAOS ?? 0) }, () => 100 + Math.floor(Math.random() * 1e9));
const seeds = CHAOS_SEED ? [Number(CHAOS_SEED)] : CHAOS ? newSeeds : quickSeeds;

interface Writer extends Person {
  /** What may be shown of each text in the end; "" for nothing. More than one when the page closed before it answered. */
  texts: Map<string, string[]>;
  /** A page cannot be loaded without network: one trouble after the other. */
  trouble: Promise<void>;
}

/** Does something to a text; `wanted` is what shall be left of it. */
async function change(writer: Writer, text: string, wanted: string, work: () => Promise<unknown>) {
  while (writer.page.isClosed()) await sleep(10);
  try {
    await work();
    writer.texts.set(text, [wanted]);
  } catch {
    writer.texts.set(text, [...(writer.texts.get(text) ?? [""]), wanted]);
  }
}

async function write(writer: Writer, roomId: string, text: string, random: (limit: number) => number) {
  const [isReply, which, later] = [random(3) === 0, random(100), random(5)];
  await change(writer, text, text, async () => {
    const all = isReply ? (await messagesOf(writer, roomId)).filter(({ type }) => type === "text") : [];
    await act(writer, "sendText", roomId, text, { replyTo: all[which % all.length] });
  });
  const find = async () => (await messagesOf(writer, roomId)).find(({ content }) => content === text)!;
  if (later === 0) {
    const edited = `${text} edited`;
    await change(writer, text, edited, async () => act(writer, "editText", await find(), edited));
  }
  if (later === 1) await change(writer, text, "", async () => act(writer, "removeMessages", [await find()], true));
}

/** Opens the conversation, also when the page starts anew by itself. */
async function show({ page }: Writer, roomId: string) {
  const open = async () => {
    await page.waitForFunction(() => globalThis.engine);
    await act({ page }, "open", roomId);
  };
  page.on("load", () => void open().catch(() => {})); // it may be closed again
  await open();
}

interface Scene {
  isQuick: boolean;
  net: Devnet;
  roomId: string;
  writers: Writer[];
}

/** Something that goes wrong: its name and the doing. */
function planTrouble(
  { isQuick, net, roomId, writers }: Scene,
  random: (limit: number) => number,
): [string, () => unknown] {
  const { homeserver } = net.controls;
  const writer = writers[random(2)];
  const { name, profile, address } = writer;
  const userId = `@${Buffer.from(address).toString("hex")}:${net.settings.matrixServerName}`;
  const ms = random(1000);
  const times = 1 + random(3);
  const request = [/PUT .*\/send\//, /PUT .*\/(send|state)\//, /\/sync/, /./][random(4)];
  const inTurn = (work: () => Promise<void>) => () => (writer.trouble = writer.trouble.then(work));

  const closePage = inTurn(async () => {
    await writer.page.close();
    await sleep(ms);
    writer.page = await openChat(profile);
    void show(writer, roomId).catch(() => {});
  });
  const cutNetwork = inTurn(async () => {
    await profile.setOffline(true);
    await sleep(ms);
    await profile.setOffline(false);
  });
  const changeTab = inTurn(async () => {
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
  const troubles: [string, () => unknown][] = [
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
    troubles.push([`silence for ${request}`, () => homeserver.hang(request)]);
    troubles.push(["only the mirror is left", () => homeserver.stopPort("main")]);
    troubles.push([`${name} goes on in another tab, ${ms} ms before closing the first`, changeTab]);
  }
  return troubles[random(troubles.length)];
}

const asLine = ({ id, content, edited, deleted, replyTo }: DisplayMessage) =>
  [id, content, edited && "(edited)", deleted && "(deleted)", replyTo && `to ${replyTo.id}`].filter(Boolean).join(" ");

async function expectAllTexts({ roomId, writers }: Scene) {
  const [here, there] = await Promise.all(writers.map((writer) => messagesOf(writer, roomId)));
  const texts = here.filter(({ type }) => type === "text");
  for (const { name, address, texts: wanted } of writers) {
    const shown = texts.filter(({ senderId, deleted }) => senderId === address && !deleted).map((one) => one.content);
    const known = [...wanted.values()].map(
      (ends) => ends.find((end) => shown.includes(end)) ?? (ends.includes("") ? "" : ends[0]),
    );
    expect(shown, `${name}'s texts`).toEqual(known.filter(Boolean));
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

/** Here everybody publishes a key before the first text. */
async function group(anna: Person, ben: Person) {
  const roomId = await act(anna, "createGroup", "Garden", [ben.address]);
  await act(ben, "join", roomId);
  return roomId;
}

async function run(seed: number) {
  const random = randomFrom(seed);
  const isQuick = quickSeeds.includes(seed);
  const net = await startDevnet();
  const story: string[] = [];
  const at = async (pause: number, name: string, work: () => unknown) => {
    await sleep(pause);
    story.push(name);
    await work();
  };
  const people = await Promise.all([newPerson(net, "Anna"), newPerson(net, "Ben")]);
  try {
    const writers = people.map((one): Writer => ({ ...one, texts: new Map(), trouble: Promise.resolve() }));
    const [anna, ben] = writers;
    const scene = { isQuick, net, writers, roomId: await (random(2) ? conversation : group)(anna, ben) };
    for (const writer of writers) await show(writer, scene.roomId);

    const troubles = Array.from({ length: 2 + random(4) }, () => at(random(SPAN_MS), ...planTrouble(scene, random)));
    const writing = writers.map(async (writer) => {
      const ownRandom = randomFrom(random(1e9));
      const pauses = Array.from({ length: TEXTS }, () => random((2 * SPAN_MS) / TEXTS));
      for (const [i, pause] of pauses.entries()) {
        const text = `${writer.name} ${i + 1}`;
        await at(pause, text, () => write(writer, scene.roomId, text, ownRandom));
      }
    });
    await Promise.all([...troubles, ...writing]);
    net.controls.homeserver.calm();
    await vi.waitFor(() => expectAllTexts(scene), { timeout: 200_000, interval: 100 });
  } catch (error) {
    throw new Error([`CHAOS_SEED=${seed}: ${error}`, ...story].join("\n  "), { cause: error });
  } finally {
    await Promise.all(people.map(({ profile }) => profile.close()));
    await net.close();
  }
}

test("texts survive all kinds of trouble", { timeout: 200_000 + 60_000 * seeds.length }, async () => {
  const waiting = [...seeds];
  const failures: string[] = [];
  const work = async () => {
    for (let seed = waiting.shift(); seed !== undefined; seed = waiting.shift())
      await run(seed).catch((error: Error) => failures.push(error.message));
  };
  await Promise.all(Array.from({ length: RUNS_AT_ONCE }, work));
  expect(failures.join("\n\n")).toBe("");
});
