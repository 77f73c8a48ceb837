/** Conversations between users of the built page. */
import { devices, type Page } from "playwright";
import { expect, inject, test } from "vitest";
import { hexEncodeName } from "#entities/platform/hexName";
import { useChromium } from "./chromium";
import { realHomeserver } from "../devnet/homeserver/tests/realHomeserver";
import { startChat, newAccount, newGroup, readSettings, signIn } from "./people";
import { button, composer, openChatWith, openChat, setVisible } from "./steps";

useChromium();

const servers = [{ server: "our home server", matrix: {} }];
if (realHomeserver)
  servers.push({
    server: "a real home server",
    matrix: { matrixHost: realHomeserver, matrixMirrors: [], matrixServerName: "localhost" },
  });

/** A name that is new on a real server, too, which keeps the accounts of earlier runs. */
const newName = (name: string) => name + Date.now().toString(36);

const conversation = (page: Page) => page.getByRole("main");
const messages = (page: Page) => conversation(page).getByRole("listitem");
const message = (page: Page, text: string | RegExp) => messages(page).filter({ hasText: text });

/** The texts of all messages, without their times and without the dividers between them. */
async function shownTo(page: Page): Promise<string[]> {
  const isDivider = (text: string) => /^(Today|Yesterday|\d+ unread messages?)$/.test(text.trim());
  const texts = (await messages(page).allInnerTexts()).filter((text) => !isDivider(text));
  return texts.map((text) =>
    text
      .replace(/\d\d:\d\d [AP]M/, "")
      .replace(/\s+/g, " ")
      .trim(),
  );
}

async function write(page: Page, text: string): Promise<void> {
  await composer(page).fill(text);
  await button(page, /^(Send|Save)$/).click();
  await message(page, text).waitFor();
}

async function attach(page: Page, name: string, caption: string): Promise<void> {
  const choosing = page.waitForEvent("filechooser");
  await button(page, "Attach").click();
  await page.getByRole("menuitem", { name: "Photo or Video" }).click();
  await (await choosing).setFiles([{ name, mimeType: "image/png", buffer: await page.screenshot() }]);
  await page.getByRole("dialog").getByRole("textbox").fill(caption);
  await page.keyboard.press("Enter");
  await message(page, caption).waitFor();
}

async function choose(page: Page, text: string, action: string): Promise<void> {
  await message(page, text).last().click({ button: "right" });
  await page.getByRole("menuitem", { name: action, exact: true }).click();
}

test.each(servers)(
  "two users chat over $server: replies, reactions, edits, files, drafts and forwarded messages",
  async ({ matrix }) => {
    const settings = { ...(await readSettings()), ...matrix };
    const [her, his] = [newName("Lotte"), newName("Emil")];
    const accounts = [await newAccount(her), await newAccount(his)];
    const body = `globalThis.settings = ${JSON.stringify(settings)}`;
    const prepare = (page: Page) => page.route("**/settings.js", (route) => route.fulfill({ body }));
    const [lotte, emil] = await Promise.all([
      signIn(accounts[0], { prepare }),
      signIn(accounts[1], { ...devices["Pixel 7"], prepare }),
    ]);

    await openChatWith(lotte, his);
    await write(lotte, "Are you there?");
    await message(lotte, "Are you there?").getByRole("img", { name: "Sent" }).waitFor();

    await openChat(emil, her);
    await button(emil, "Accept").click();
    await message(emil, "Are you there?").waitFor();
    await message(lotte, "Are you there?").getByRole("img", { name: "Read" }).waitFor();
    const isTyping = async () => {
      await composer(emil).press("e");
      return conversation(lotte).getByText("typing").first().isVisible();
    };
    await expect.poll(isTyping).toBe(true);

    await choose(emil, "Are you there?", "Reply");
    await button(emil, "Emoji").click();
    await write(emil, "Yes, I am"); // one click sends even while the emoji picker is open
    await emil.keyboard.press("Escape");
    await message(lotte, "Yes, I am").getByRole("button", { name: "Are you there?" }).waitFor();

    await message(lotte, "Yes, I am").click({ button: "right" });
    await lotte.getByRole("menuitemcheckbox", { name: "👍" }).click();
    await message(emil, "Yes, I am").getByRole("button", { name: "👍 1" }).waitFor();

    await choose(emil, "Yes, I am", "Edit");
    await write(emil, "Yes, I am here");
    await message(lotte, "Yes, I am here").getByText("edited").waitFor();

    await write(lotte, "Wrong chat");
    await message(emil, "Wrong chat").waitFor();
    await choose(lotte, "Wrong chat", "Delete");
    await button(lotte, "Delete for everyone").click();
    await expect.poll(() => message(emil, "Wrong chat").count()).toBe(0);

    await choose(lotte, "Yes, I am here", "Pin");
    await button(emil, /^Pinned Message/).waitFor();

    await emil.context().setOffline(true);
    await conversation(emil).getByText("Waiting for network...").waitFor();
    await choose(emil, "Yes, I am here", "Edit");
    await write(emil, "Yes, here I am");
    await button(emil, /^Pinned Message.*Yes, here I am/).waitFor();
    await choose(emil, "Yes, here I am", "Edit");
    await write(emil, "Yes, I am here");
    await write(lotte, "Where did you go?");
    await message(lotte, "Where did you go?").getByRole("img", { name: "Sent" }).waitFor();
    for (const text of ["Into a tunnel", "And out again"]) await write(emil, text);
    await message(emil, "And out again").getByRole("img", { name: "Sending" }).waitFor();
    await emil.context().setOffline(false);
    await message(emil, "Where did you go?").waitFor();
    await message(lotte, "And out again").waitFor();
    // a reloaded page sends no receipt before it is used
    await message(emil, "And out again").getByRole("img", { name: "Read" }).waitFor();

    const isUpload = /_matrix\/media\/v3\/upload/;
    await lotte.route(isUpload, (route) => route.abort());
    const upload = lotte.waitForRequest(isUpload); // by then the message is stored
    await attach(lotte, "pier.png", "The pier");
    await upload;
    await lotte.reload(); // the conversation stays open
    await message(lotte, "The pier").getByRole("img", { name: "Sending" }).waitFor();
    await message(lotte, "The pier").getByRole("button", { name: "Photo" }).waitFor();
    await lotte.unroute(isUpload);
    await message(emil, "The pier").getByRole("button", { name: "Photo" }).waitFor();

    const talk = [
      "Are you there?",
      `${her} Are you there? Yes, I am here 👍 1 edited`,
      "This message was deleted",
      `${her} pinned a message`,
      "Where did you go?",
      "Into a tunnel",
      "And out again",
      "The pier",
    ];
    await expect.poll(() => shownTo(emil)).toEqual(talk);
    const ownTalk = talk.map((text) => text.replace(`${her} pinned`, "You pinned"));
    await expect.poll(() => shownTo(lotte)).toEqual(ownTalk);
    const unread = conversation(emil).getByRole("img", { name: /^(Sending|Sent)$/ });
    await expect.poll(() => unread.count()).toBe(0);

    await composer(lotte).fill("Half a thou");
    await lotte.keyboard.press("Escape");
    await lotte.getByText("Select a chat").waitFor();
    await openChat(lotte, his);
    expect(await composer(lotte).inputValue()).toBe("Half a thou");
    await openChat(lotte, his); // it is open already
    await lotte.keyboard.type("g");
    await button(lotte, "Contacts").click();
    await lotte.getByRole("heading", { name: "Contacts" }).waitFor();
    await openChat(lotte, his);
    await lotte.keyboard.type("ht");
    expect(await composer(lotte).inputValue()).toBe("Half a thought");

    await newGroup(settings, "Lake house", accounts[0], accounts[1]);
    await emil.getByRole("status").getByText("Lake house, Invitation to chat").waitFor();
    await emil.goBack();
    await openChat(emil, "Lake house");
    await button(emil, "Accept").click();
    await choose(lotte, "Yes, I am here", "Forward");
    await lotte.getByRole("dialog").getByRole("button", { name: "Lake house" }).click();
    await composer(lotte).pressSequentially("For @Em");
    await lotte.getByRole("option", { name: his }).click();
    await composer(lotte).press("Enter");
    await message(emil, `For @${his}`).waitFor();
    await message(emil, "Yes, I am here").getByText(`Forwarded from ${his}`).waitFor();

    await emil.reload();
    await message(emil, "Forwarded from").waitFor();
    await emil.goBack();
    await openChat(emil, her);
    await expect.poll(() => shownTo(emil)).toEqual(talk);
  },
);

test("after an offline time, shows where the unread messages begin, and marks only visible ones as read", async () => {
  const accounts = [await newAccount("Ylva"), await newAccount("Knut")];
  const [ylva, knut] = await Promise.all(accounts.map((account) => signIn(account)));
  await openChatWith(ylva, "Knut");
  await write(ylva, "Good night");
  await openChat(knut, "Ylva");
  await button(knut, "Accept").click();
  await message(ylva, "Good night").getByRole("img", { name: "Read" }).waitFor();

  await knut.context().setOffline(true);
  await conversation(knut).getByText("Waiting for network...").waitFor();
  for (let n = 1; n <= 8; n++) await write(ylva, `Dream ${n}. ${"It went on and on. ".repeat(30)}`);
  await message(ylva, "Dream 8.").getByRole("img", { name: "Sent" }).waitFor();
  await knut.context().setOffline(false);
  await knut.getByRole("log").getByText("8 unread messages").waitFor();
  await message(ylva, "Dream 1.").getByRole("img", { name: "Read" }).waitFor();
  expect(await message(ylva, "Dream 8.").getByRole("img", { name: "Sent" }).count()).toBe(1);

  await button(knut, /Return to latest/).click();
  await message(ylva, "Dream 8.").getByRole("img", { name: "Read" }).waitFor();
  await write(ylva, "Good morning");
  await message(ylva, "Good morning").getByRole("img", { name: "Read" }).waitFor();
  await write(ylva, "Did you dream?");
  await message(knut, "Did you dream?").waitFor();
  await write(knut, "No");
  await setVisible(knut, "hidden"); // as when the phone is locked
  await message(ylva, "Did you dream?").getByRole("img", { name: "Read" }).waitFor();
});

test("shows where the unread messages of a busy group begin, after a hidden time and after a reload", async () => {
  const accounts = [await newAccount("Solveig"), await newAccount("Anders")];
  const [solveig] = [await signIn(accounts[0]), await signIn(accounts[1])]; // creates their accounts on the home server
  const { matrixServerName } = await readSettings();
  const people = accounts.map(({ address }) => `@${hexEncodeName(address)}:${matrixServerName}`);
  const write = async (room: string, senders: string[], count: number): Promise<string> => {
    const request = { method: "POST", body: JSON.stringify([room, senders, count]) };
    return (await fetch(new URL("devnet/homeserver/fill", inject("page")), request)).json();
  };

  const harbour = await write("Harbour", people, 100);
  await openChat(solveig, "Harbour");
  await message(solveig, /^100\./).waitFor();
  await setVisible(solveig, "hidden");
  await write(harbour, people.slice(1), 60);
  await solveig.waitForFunction(() => document.title.startsWith("("));
  await setVisible(solveig, "visible");
  const unreadLine = (page: Page, count: number) => page.getByRole("log").getByText(`${count} unread messages`);
  await unreadLine(solveig, 60).waitFor();

  let page = solveig;
  for (const waitsForSync of [true, false]) {
    await button(page, /Return to latest/).click();
    await page.waitForFunction(() => !document.title.startsWith("("));
    const later = await page.context().newPage();
    await page.close();
    await write(harbour, people.slice(1), 40);
    await later.goto(inject("page"));
    if (waitsForSync) await later.waitForFunction(() => document.title.startsWith("(40)"));
    await openChat(later, "Harbour");
    await unreadLine(later, 40).waitFor();
    expect(await later.title()).toMatch(/^\(/);
    page = later;
  }
});

/** Blocks all other writes to the account's database for five seconds. */
const keepDatabaseBusy = (page: Page) =>
  page.evaluate(async () => {
    const [{ name }] = (await indexedDB.databases()).filter((one) => one.name!.startsWith("merelin-chat-P"));
    const opening = indexedDB.open(name!);
    await new Promise((done) => (opening.onsuccess = done));
    const work = opening.result.transaction("messages", "readwrite");
    const end = Date.now() + 5000;
    const keepAlive = () => {
      if (Date.now() < end) work.objectStore("messages").count().onsuccess = keepAlive;
    };
    keepAlive();
    work.oncomplete = () => opening.result.close();
  });

test("sends a message once when two tabs send at the same time, and when the page closes meanwhile", async () => {
  const account = await newAccount("Signe");
  const first = await signIn(account);
  await newGroup(await readSettings(), "Diary", account);
  const second = await first.context().newPage();
  await second.goto(first.url());
  const tabs = [first, second];
  for (const tab of tabs) await openChat(tab, "Diary");

  const texts = [1, 2, 3, 4, 5].flatMap((n) => [`Morning ${n}`, `Evening ${n}`]);
  for (let i = 0; i < texts.length; i += 2) {
    // a draft is shared between tabs until it is sent
    for (const tab of tabs) await expect.poll(() => composer(tab).inputValue()).toBe("");
    // with a pause before "Enter", as on a busy machine, the tabs would overwrite each other's text
    const type = (tab: Page, text: string) =>
      composer(tab).evaluate((field: HTMLTextAreaElement, typed) => {
        field.value = typed;
        field.dispatchEvent(new Event("input"));
        field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
      }, text);
    await Promise.all(tabs.map((tab, j) => type(tab, texts[i + j])));
  }
  for (const tab of tabs) {
    await expect.poll(async () => (await shownTo(tab)).filter((text) => /ing/.test(text)).sort()).toEqual(texts.sort());
    expect(await composer(tab).inputValue()).toBe("");
  }

  for (const text of ["Night 1", "Night 2", "Night 3"]) {
    await composer(first).fill(text);
    await composer(first).press("Enter");
    await first.reload();
    await message(second, text).waitFor();
    expect(await composer(first).inputValue()).toBe("");
  }

  await choose(first, "Night 3", "Edit");
  await composer(first).fill("Dawn");
  await keepDatabaseBusy(second);
  await composer(first).press("Enter");
  await write(first, "Good night");
  await attach(first, "lake.png", "The lake");
  await first.close();
  for (const text of ["Dawn", "Good night", "The lake"]) await message(second, text).waitFor();
});

test("unsent messages of a chat that the peer has left become the draft in their new chat", async () => {
  const [annika, bobby] = [await signIn(await newAccount("Annika")), await signIn(await newAccount("Bobby"))];
  await startChat([annika, "Annika"], [bobby, "Bobby"]);
  await annika.context().setOffline(true);
  await write(annika, "See you at six");
  await write(annika, "By the lake");
  await composer(annika).fill("Bring bread");

  await button(bobby, "Information").first().click();
  await button(bobby, "Delete chat").click();
  await button(bobby, /^Delete$/).click();
  await bobby.getByText("No conversations yet").waitFor();
  await openChatWith(bobby, "Annika");
  await write(bobby, "Me again");

  await annika.context().setOffline(false);
  await button(annika, "Open chat").click();
  await button(annika, "Accept").click();
  await message(annika, "Me again").waitFor();
  expect(await composer(annika).inputValue()).toBe("See you at six\nBy the lake\nBring bread");
});
