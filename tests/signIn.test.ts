import type { Page, Route } from "playwright";
import { expect, inject, test } from "vitest";
import { newPhrase } from "../devnet/accounts";
import { ECPair } from "#entities/platform/chain/index";
import { newProfile, openPage, useChromium } from "./chromium";
import { newAccount, newGroup, readSettings, signIn } from "./people";
import { button, composer, openChat, messageWith, sendMessage } from "./steps";

useChromium();

/** Enters a key by keyboard only, which requires that the field has the focus. */
async function typeKey(page: Page, secret: string): Promise<void> {
  await page.locator("textarea:focus").waitFor();
  await page.keyboard.insertText(secret);
  await page.keyboard.press("Enter");
}

test("explains what is wrong with a key, in the browser's language", async () => {
  const page = await openPage("#/login", { locale: "ru-RU" });
  await typeKey(page, "  ");
  await page.getByText("Введите приватный ключ или фразу восстановления").last().waitFor();
  for (const [wrong, answer] of [
    ["5Knot-a-key", "Неверный приватный ключ"],
    ["abandon zebra qwerty", "«qwerty»"],
    ["abandon zebra", "12 слов, а здесь 2"],
  ]) {
    await typeKey(page, wrong);
    await page.getByRole("alert").getByText(answer).waitFor();
    await page.getByRole("textbox").clear();
  }
});

test("signs in with any form of the key, opens the requested page, and keeps the browser's history usable", async () => {
  const { phrase, privateKey: hex } = await newAccount("Anna");
  const wif = ECPair.fromPrivateKey(Buffer.from(hex, "hex")).toWIF();
  // as typed on a phone, and as copied from a numbered list
  const typedOnPhone = ` ${phrase[0].toUpperCase()}${phrase.slice(1).replace(" ", "  ")}\n`;
  const numbered = phrase.split(" ").map((word, i) => `${i + 1}. ${word},`);
  const fromChat = `\u202a${numbered.join("\n")}\u202c`;
  for (const secret of [typedOnPhone, fromChat, `"0x${hex.slice(0, 40)}\n${hex.slice(40)}"`, wif]) {
    const page = await openPage("child-safety.html", { locale: "ru-RU" });
    await page.goto(new URL("#/chat?from=link", inject("page")).href);
    await page.getByRole("link", { name: "Войти" }).press("Enter");
    await typeKey(page, secret);
    await page.waitForURL("**/#/chat?from=link");
    await button(page, "Anna Подключено").waitFor();
    await page.goBack();
    expect(page.url()).toMatch(/child-safety.html$/);
    await page.close();
  }
});

test("keeps two accounts after a reload, and removes their data when they sign out", async () => {
  const [clara, boris] = [await newAccount("Clara"), await newAccount("Boris")];
  const page = await openPage("#/login");
  await typeKey(page, clara.phrase);
  await button(page, "Clara Connected").press("Enter");
  await button(page, "Add Account").press("Enter");
  await typeKey(page, boris.privateKey);
  await button(page, "Boris Connected").waitFor();

  await page.reload();
  await button(page, "Boris Connected").press("Enter");
  await button(page, "Clara P").press("Enter");
  await button(page, "Clara Connected").waitFor();

  for (const name of ["Clara", "Boris"]) {
    await button(page, `${name} Connected`).press("Enter");
    // simulates that the page closes before the databases are deleted
    if (name === "Boris") await page.evaluate(() => void (indexedDB.deleteDatabase = () => ({}) as IDBOpenDBRequest));
    await button(page, "Logout").press("Enter");
    await page.getByRole("dialog").getByRole("button", { name: "Logout" }).press("Enter");
  }
  await page.waitForURL(/#\/welcome$/);
  await page.reload();
  await page.getByRole("link", { name: "Get Started" }).waitFor();
  const left = () => page.evaluate(async () => (await indexedDB.databases()).map(({ name }) => name).sort());
  await expect.poll(left).toEqual(["hsdk_production", "kavro-chat-vault"]);
});

test("warns of unsent messages at a logout, and shows them at an inactive account", async () => {
  const [rita, sven] = [await newAccount("Rita"), await newAccount("Sven")];
  const page = await signIn(sven);
  await button(page, "Sven Connected").click();
  await button(page, "Add Account").click();
  await typeKey(page, rita.phrase);
  await button(page, "Rita Connected").waitFor();
  await newGroup(await readSettings(), "Of Rita", rita, sven);
  await button(page, "Chats").click();
  await openChat(page, "Of Rita");
  await page.route("**/_matrix/client/v3/rooms/*/send/**", (route) => route.abort());
  await sendMessage(page, "Don't lose me");
  await messageWith(page, "Don't lose me").waitFor();

  await button(page, "Settings").click();
  const logOut = () => button(page, "Logout").click();
  const dialog = page.getByRole("dialog");
  await logOut();
  await dialog.getByText("1 message is not sent yet").waitFor();
  await button(dialog, "Wait").click();
  await button(page, "Sven P").click();
  await button(page, "Rita 1 unsent message").waitFor();
  await page.unroute("**/_matrix/client/v3/rooms/*/send/**");
  await button(page, "Rita 1 unsent message").click();
  await button(page, "Chats").click();
  await page.getByRole("listitem", { name: "Of Rita" }).getByRole("img", { name: "Sent" }).waitFor();
});

test("two tabs can use different accounts, also after a reload, and can switch between them", async () => {
  const [eva, fred] = [await newAccount("Eva_E"), await newAccount("Fred_F")];
  const first = await signIn(eva);
  await newGroup(await readSettings(), "Of Eva", eva);
  const switchAccount = async (page: Page, from: string, to: string) => {
    await button(page, `${from} Connected`).click();
    await page.getByRole("button", { name: `${to} P` }).click();
    await button(page, `${to} Connected`).waitFor();
  };
  await button(first, "Eva_E Connected").click();
  await button(first, "Add Account").click();
  await typeKey(first, fred.phrase);
  await button(first, "Fred_F Connected").waitFor();
  const second = await first.context().newPage();
  await second.goto(first.url());
  await button(second, "Fred_F Connected").waitFor();
  await switchAccount(first, "Fred_F", "Eva_E");

  await second.reload();
  await button(second, "Fred_F Connected").waitFor();
  for (const path of ["#/profile", "#/chat"]) await second.goto(new URL(path, first.url()).href);
  await switchAccount(second, "Fred_F", "Eva_E");
  await button(second, "Chats").click();
  await second.getByRole("listitem", { name: "Of Eva" }).waitFor();
});

test.each([
  ["can't be reached", "Dora", (route: Route) => route.abort()],
  ["never responds", "Dana", () => {}],
])("when the home server %s, a notice offers a retry, which connects", async (_what, name, answer) => {
  const { phrase } = await newAccount(name);
  const page = await openPage("#/login");
  // requests fail until the click on "Retry", since the chat also retries by itself
  let isPressed = false;
  await page.exposeFunction("notePress", () => (isPressed = true));
  await page.route("**/_matrix/**", (route) => (isPressed ? route.continue() : answer(route)));
  await typeKey(page, phrase);
  const retry = button(page, "Retry");
  await retry.waitFor();
  await page.evaluate(() => addEventListener("click", () => Reflect.get(window, "notePress")()));
  await retry.click();
  await button(page, `${name} Connected`).waitFor();
  expect(await retry.count()).toBe(0);
});

test("without any storage, shows a warning, and the chat works until the page closes", async () => {
  const [gerda, hektor] = [await newAccount("Gerda"), await newAccount("Hektor")];
  const refuseStorage = () => {
    const refuse = () => {
      throw new DOMException("Access is denied for this document.", "SecurityError");
    };
    for (const name of ["localStorage", "sessionStorage"])
      Object.defineProperty(window, name, { get: refuse, configurable: true });
    IDBFactory.prototype.open = refuse;
    Object.assign(window, { BroadcastChannel: refuse });
    LockManager.prototype.request = async () => refuse();
  };
  const page = await openPage("#/login", { prepare: (fresh) => fresh.addInitScript(refuseStorage) });
  await page.getByText("This browser keeps nothing").waitFor();
  await typeKey(page, gerda.phrase);
  await button(page, "Gerda Connected").waitFor();
  await page.goto(new URL(`#/invite?ref=${hektor.address}`, page.url()).href);
  await button(page, "Open chat").click();
  await sendMessage(page, "From a private window");

  const other = await openPage("#/login");
  await typeKey(other, hektor.phrase);
  await openChat(other, "Gerda");
  await button(other, "Accept").click();
  await other.getByText("From a private window").last().waitFor();
});

test("two tabs that can't share a session have one each, and both stay signed in", async () => {
  const siegrun = await newAccount("Siegrun");
  const profile = await newProfile();
  await profile.addInitScript(() => {
    IDBFactory.prototype.open = () => {
      throw new DOMException("Access is denied for this document.", "SecurityError");
    };
  });
  let signIns = 0;
  profile.on("request", (request) => {
    if (/\/(register|login)$/.test(request.url()) && request.method() === "POST") signIns++;
  });
  const tabs = [await profile.newPage(), await profile.newPage()];
  for (const tab of tabs) {
    await tab.goto(new URL("#/login", inject("page")).href);
    await typeKey(tab, siegrun.phrase);
    await button(tab, "Siegrun Connected").waitFor();
  }
  await newGroup(await readSettings(), "Of Siegrun", siegrun);
  for (const tab of tabs) await tab.getByRole("listitem", { name: "Of Siegrun" }).waitFor();
  expect(signIns).toBe(2);
});

test("with a full disk, the chat works after a reload, but new messages are not stored", async () => {
  const wendelin = await newAccount("Wendelin");
  const fillDisk = () => {
    const add = IDBObjectStore.prototype.add;
    const put = IDBObjectStore.prototype.put;
    const limited = (write: typeof put): typeof put =>
      function (this: IDBObjectStore, ...args) {
        if (localStorage.getItem("isDiskFull")) throw new DOMException("No space left", "QuotaExceededError");
        return write.apply(this, args);
      };
    Object.assign(IDBObjectStore.prototype, { add: limited(add), put: limited(put) });
  };
  const page = await signIn(wendelin, { prepare: (fresh) => fresh.addInitScript(fillDisk) });
  await newGroup(await readSettings(), "Of Wendelin", wendelin);
  await openChat(page, "Of Wendelin");
  await page.evaluate(() => localStorage.setItem("isDiskFull", "1"));
  await sendMessage(page, "Still here");
  await page.getByText("new messages can't be saved").waitFor();
  await button(page, "Reload").click();
  await page.getByText("aren't saved until").waitFor();
  await openChat(page, "Of Wendelin");
  await composer(page).press("Enter"); // the draft
  await page.getByRole("listitem", { name: "Of Wendelin" }).getByText("Still here").waitFor();
});

test("with a full local storage, users can sign in, and stay signed in after a reload", async () => {
  const gisela = await newAccount("Gisela");
  const page = await openPage("#/login");
  await page.evaluate(() => {
    for (let size = 2 ** 20, n = 0; size >= 1; n++)
      try {
        localStorage.setItem(`filler${n}`, "x".repeat(size));
      } catch {
        size /= 2;
      }
  });
  await typeKey(page, gisela.phrase);
  await button(page, "Gisela Connected").waitFor();
  await page.getByText("Not enough space left").waitFor();
  await page.reload();
  await button(page, "Gisela Connected").waitFor();
});

test("explains that an account without published encryption keys can't chat", async () => {
  const { address } = await newAccount("Frida");
  const page = await openPage(`invite?ref=${address}`);
  await page.getByRole("link", { name: "Get Started" }).click();
  await typeKey(page, newPhrase());
  await button(page, "Open chat").click();
  await page.getByRole("main").getByText("Your account has no encryption keys yet").waitFor();
  await button(page, "Publish").click();
  await page.getByText("this account has no NUVOT yet").waitFor();
});

test("the help about private keys can switch languages, and remembers the selected tab of each", async () => {
  const page = await openPage("help/how-to-get-private-key.html", { locale: "de-DE" });
  const press = (name: RegExp) => page.getByRole("button", { name }).click();
  await press(/on the web/);
  await press(/Русский/);
  await page.getByText("Откройте меню").waitFor();
  await press(/English/);
  await page.getByText("Open your profile").waitFor();
  expect(await page.getByText("Open the menu").isVisible()).toBe(false);
});
