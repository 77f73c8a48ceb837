/** Takes the screenshot for the README, which looks best with the fonts Inter and Noto Color Emoji installed. */
import { readFileSync, writeFileSync } from "node:fs";
import type { Page } from "playwright";
import { afterAll, expect, inject, test, vi } from "vitest";
import { pollContent, voteContent } from "#entities/chat/outbox/eventContent";
import { POLL_START } from "#entities/chat/store/events/eventMessage";
import { startDevnet } from "../../devnet/main.ts";
import { writePost } from "../../devnet/platform/sampleChannel.ts";
import { newProfile, useChromium } from "../../tests/chromium.ts";
import { newPerson, type Person } from "./person.ts";

const FILE = "tools/picture/kavro-chat.webp";
const MAX_BYTES = 200_000;
const WINDOW = {
  viewport: { width: 1600, height: 900 },
  deviceScaleFactor: 1.5,
  colorScheme: "light",
  locale: "en-GB",
} as const;
const DRAWINGS = readFileSync("tools/picture/drawings.svg", "utf8");

useChromium();
afterAll(() => void vi.useRealTimers());

/** Sets the clock of the local network. */
const setClock = (time: string) => vi.setSystemTime(new Date(`2026-06-18T${time}`));

/** Sets the page's clock to the network's time, from its next load on. */
const syncPageClock = (page: Page) =>
  page.addInitScript((time) => {
    const RealDate = Date;
    const ahead = time - RealDate.now();
    globalThis.Date = class extends RealDate {
      constructor(...given: []) {
        super(...((given.length ? given : [RealDate.now() + ahead]) as []));
      }
      static override now = () => RealDate.now() + ahead;
    } as DateConstructor;
  }, Date.now());

async function draw(board: Page, name: string, width = 160, height = 160): Promise<Buffer> {
  const box = width === height ? "0 0 40 40" : `0 0 ${width / 2} ${height / 2}`;
  await board.setViewportSize({ width, height });
  await board.setContent(
    `<body style="margin:0"><svg viewBox="${box}" style="display:block"><use href="#${name}"/></svg>${DRAWINGS}`,
  );
  return board.screenshot();
}

/** Converts a screenshot to WebP, which is half as large as the formats that Playwright offers. */
const toWebp = (board: Page, png: Buffer): Promise<string> =>
  board.evaluate(async (data) => {
    const picture = new Image();
    picture.src = `data:image/png;base64,${data}`;
    await picture.decode();
    const canvas = Object.assign(document.createElement("canvas"), { width: picture.width, height: picture.height });
    canvas.getContext("2d")!.drawImage(picture, 0, 0);
    return canvas.toDataURL("image/webp", 0.9).split(",")[1];
  }, png.toString("base64"));

const text = (body: string) => ({ msgtype: "m.text", body });

test("the picture of the README", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  setClock("08:00");
  const net = await startDevnet();
  const { platform } = net.controls;
  const board = await (await newProfile()).newPage();
  const person = async (name: string, drawing: string) => newPerson(net, name, await draw(board, drawing));
  const sofia = await person("Sofia Marin", "lena");
  const anna = await person("Anna Petrova", "anna");
  const mark = await person("Mark Weber", "mark");
  const ivan = await person("Ivan Kowalczyk", "ivan");

  const image = platform.hostPicture((await draw(board, "town", 840, 400)).toString("base64"));
  const channel = platform.createAccount({ name: "Old Town News", image }).address;
  platform.publish(sofia.address, "subscribe", { address: channel });
  setClock("09:40");
  const post = { title: "The night market is back", text: "Every Friday until September." };
  writePost(platform, channel, post, Date.now() / 1000);
  platform.mine();

  async function newGroup(name: string, others: Person[], drawing?: string): Promise<string> {
    const url = drawing && (await sofia.upload(await draw(board, drawing)));
    const { room_id } = await sofia.ask("POST", "client/v3/createRoom", {
      name,
      invite: others.map(({ id }) => id),
      power_level_content_override: { events: { "m.room.encryption": 0 } }, // every member publishes keys
      initial_state: url ? [{ type: "m.room.avatar", state_key: "", content: { url } }] : [],
    });
    for (const one of others) await one.joinAll();
    return room_id;
  }
  const cats = await newGroup("Whiskers rescue", [anna, ivan], "cat");
  const choir = await newGroup("Thursday choir", [mark, anna]);
  const lake = await newGroup("Lake house", [anna, mark, ivan], "hills");

  const page = await (await newProfile(WINDOW)).newPage();
  const settings = `globalThis.settings = ${JSON.stringify(net.settings)}`;
  await page.route("**/settings.js", (route) => route.fulfill({ contentType: "text/javascript", body: settings }));
  setClock("13:12");
  await syncPageClock(page);
  await page.goto(new URL("#/login", inject("page")).href);
  await page.getByRole("textbox").fill(sofia.phrase);
  await page.keyboard.press("Enter");
  const chatList = page.getByRole("list", { name: "Chats" });
  await chatList.getByText("Lake house").first().waitFor();

  async function chatWith(other: Person): Promise<string> {
    await page.getByRole("searchbox").fill(other.name);
    await page.getByRole("button", { name: new RegExp(`^${other.name}`) }).click();
    await page.getByRole("heading", { name: other.name }).waitFor();
    let rooms: string[] = [];
    await expect.poll(async () => (rooms = await other.joinAll()).length, { timeout: 60_000 }).toBe(1);
    return rooms[0];
  }
  const withAnna = await chatWith(anna);
  const withIvan = await chatWith(ivan);
  await chatWith(mark);
  await page.getByRole("button", { name: "Send NUVOT" }).click();
  const payment = page.getByRole("dialog");
  await payment.getByRole("textbox", { name: "Amount" }).fill("12.5");
  await payment.getByRole("textbox", { name: "Message" }).fill("For the boats");
  await payment.getByRole("textbox", { name: "Amount" }).press("Enter"); // shows what it costs
  await payment.getByRole("button", { name: "Send 12.5 NUVOT" }).click();
  await page.getByRole("log").getByText("For the boats").waitFor();
  await page.waitForTimeout(3000); // until the message about the payment is sent
  await page.goto("about:blank");

  setClock("10:05");
  await mark.send(choir, text("New song sheets are in the folder"));
  setClock("13:20");
  const call = { call_id: "call", version: "1", party_id: "phone" };
  await ivan.send(withIvan, { ...call, lifetime: 60_000, offer: { type: "offer", sdp: "" } }, "m.call.invite");
  setClock("13:46");
  await ivan.send(withIvan, { ...call, offer_type: "video", duration: 1_500_000 }, "m.call.hangup");
  setClock("14:05");
  await anna.send(cats, text("Miso has found a home! 🎉"));

  setClock("14:14");
  await mark.send(lake, text("The house is ours for the whole weekend!"));
  setClock("14:18");
  const photo = await draw(board, "lake", 840, 356);
  const url = await anna.upload(photo);
  const info = {
    mimetype: "image/png",
    size: photo.length,
    w: 840,
    h: 356,
    url,
    caption: "The view from the porch 😍",
  };
  const photoId = await anna.send(lake, { msgtype: "m.image", body: "lake.png", url, info });
  for (const [one, key] of [
    [mark, "❤️"],
    [ivan, "❤️"],
    [sofia, "❤️"],
    [mark, "🔥"],
  ] as const)
    await one.send(lake, { "m.relates_to": { rel_type: "m.annotation", event_id: photoId, key } }, "m.reaction");
  setClock("14:19");
  await sofia.send(lake, text("I'll make pancakes for everybody 🥞"));
  setClock("14:21");
  const options = ["Paddle to the island", "Hike up the ridge", "Stay in the hammock"];
  const poll = await mark.send(lake, pollContent("What do we do on Saturday?", options), POLL_START);
  for (const [one, option] of [
    [anna, 0],
    [ivan, 0],
    [mark, 1],
    [sofia, 0],
  ] as const)
    await one.send(lake, voteContent(poll, `opt-${option}`), "org.matrix.msc3381.poll.response");
  setClock("14:26");
  const waveform = Array.from({ length: 60 }, (_, i) => Math.round(500 + 400 * Math.sin(i / 2) * Math.cos(i / 5)));
  const voice = { mimetype: "audio/ogg", size: 30_000, duration: 14_000, waveform };
  const recording = await ivan.upload(Buffer.alloc(voice.size));
  await ivan.send(lake, { msgtype: "m.audio", body: "voice.ogg", url: recording, info: { ...voice, url: recording } });
  setClock("14:29");
  const last = await sofia.send(lake, text("Booked! Two boats, four paddles 🛶"));
  for (const one of [anna, mark, ivan]) await one.read(lake, last);
  setClock("14:30");
  await anna.send(withAnna, text("Do we need sleeping bags?"));
  await anna.send(withAnna, text("It gets cold at night"));

  setClock("14:32");
  await syncPageClock(page);
  await page.goto(new URL("#/chat", inject("page")).href);
  await chatList.getByText("Lake house").first().click();
  await page.getByRole("log").getByText("Two boats, four paddles").waitFor();
  await page.mouse.move(0, 0);
  await page.waitForTimeout(5000); // until all pictures are loaded and all animations have ended
  const picture = Buffer.from(await toWebp(board, await page.screenshot()), "base64");
  expect(picture.length).toBeLessThan(MAX_BYTES);
  writeFileSync(FILE, picture);
  await net.close();
});
