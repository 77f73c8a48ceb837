/** Accounts: switching, logout and their data on the device, and their profile on the chain. */
import { beforeEach, expect, test } from "vitest";
import { accountFromPhrase, newPhrase } from "../../devnet/accounts";
import { startDevnet, type Devnet } from "../../devnet/main";
import { hexEncodeName } from "#entities/platform/hexName";
import { useChromium } from "../chromium";
import { act, directRoom, messageOf, newPerson, openChat, signIn, waitFor, whenConnected } from "./person";
import { readStorage } from "./storage";

useChromium();

let net: Devnet;
beforeEach(async () => {
  net = await startDevnet();
  return net.close;
});

/** Delays the responses to these calls until the returned function is called. */
function delayResponses(...calls: [proxy: number, call: string][]): () => void {
  let release = () => {};
  const released = new Promise<void>((resolve) => (release = resolve));
  for (const [proxy, call] of calls)
    net.controls.platform.lie(proxy, call, (data: unknown) => released.then(() => data));
  return release;
}

test("a logout removes all data of the account, invalidates its access token, and leaves the next account running", async () => {
  const [anna, boris] = [await newPerson(net, "Anna"), await newPerson(net, "Boris")];
  const roomId = await directRoom(anna, boris);
  await act(boris, "sendText", await directRoom(boris, anna), "A secret text");
  await messageOf(anna, roomId, "A secret text");
  const { page, address, secret } = anna;
  const [privateKey, accessToken] = await page.evaluate(() => [
    engine.auth.privateKey!,
    engine.service().client!.getAccessToken()!,
  ]);
  const people = [address, hexEncodeName(address), boris.address, hexEncodeName(boris.address)];
  const secrets = [privateKey, accessToken, secret, "A secret text", "Words of my own", roomId];
  const tracesLeft = async (traces: string[]) => {
    const left = (await readStorage(page)).toLowerCase();
    return traces.filter((trace) => left.includes(trace.toLowerCase()));
  };
  /** Retries, since data that another tab is using is removed a moment later. */
  const expectLeft = (traces: string[], left: string[] = []) =>
    waitFor(async () => expect(await tracesLeft(traces)).toEqual(left));
  expect(await tracesLeft([...people, ...secrets])).toEqual([...people, "A secret text", roomId]);

  const clara = newPhrase();
  net.controls.platform.createAccount({ secret: clara, name: "Clara" });
  await page.evaluate((phrase) => engine.auth.addAccount(phrase), clara);
  await whenConnected(page);
  await page.evaluate((own) => engine.auth.switchAccount(own), address);
  await whenConnected(page);
  const tabs = [page, await openChat(anna.profile)];
  await whenConnected(tabs[1]);
  const answerEdit = delayResponses([0, "sendrawtransactionwithmessage"], [1, "sendrawtransactionwithmessage"]);
  const sent = page.waitForRequest("**/sendrawtransactionwithmessage");
  await act(boris, "sendFile", roomId, "secret.txt", "A secret file");
  const file = await messageOf(anna, roomId, "secret.txt");
  // the file is decrypted only after the logout
  await page.evaluate(async (message) => {
    const { postMessage } = Worker.prototype;
    const decrypting = new Promise<void>((resolve) => {
      Worker.prototype.postMessage = function (job, ...options: any[]) {
        const post = () => postMessage.call(this, job, ...options);
        if (job.type !== "decryptFile") return post();
        addEventListener("continueDecryption", post);
        resolve();
      };
    });
    void engine.readFile(message);
    void engine.auth.editUserData({ about: "Words of my own" });
    await decrypting;
  }, file);
  await sent;
  await page.evaluate(() => engine.auth.logout());
  for (const tab of tabs) {
    await waitFor(async () => expect(await tab.evaluate(() => engine.auth.userInfo?.name)).toBe("Clara"));
    await whenConnected(tab);
  }
  answerEdit();
  await page.evaluate(() => dispatchEvent(new Event("continueDecryption")));
  await page.waitForTimeout(500);
  await expectLeft(secrets);
  const whoami = new URL("/_matrix/client/v3/account/whoami", net.settings.matrixHost);
  expect((await fetch(whoami, { headers: { Authorization: `Bearer ${accessToken}` } })).status).toBe(401);

  // the same for an inactive account, whose requests end only after its removal
  const answer = delayResponses([0, "getuserprofile"], [0, "searchusers"], [1, "searchusers"]);
  await page.evaluate((phrase) => engine.auth.addAccount(phrase), secret);
  await whenConnected(page);
  await messageOf(anna, await directRoom(anna, boris), "A secret text");
  await page.evaluate(() => {
    void engine.auth.editUserData({ about: "Words of my own" });
    void engine.contacts.searchUsers("Boris");
  });
  const active = accountFromPhrase(clara).address;
  await page.evaluate((other) => engine.auth.switchAccount(other), active);
  await whenConnected(page);
  const drafts = [address, active].map((owner) => `merelin-chat:draft:${owner}:!some:room`);
  const records = [...drafts, "kavro-video-positions"];
  await page.evaluate((keys) => keys.forEach((key) => localStorage.setItem(key, "Half a")), records);
  await page.evaluate((own) => engine.auth.removeAccount(own), address);
  answer();
  await page.waitForTimeout(500);
  await expectLeft([...people, ...secrets, ...records], [drafts[1]]); // the active account's
  expect(await page.evaluate(() => [engine.auth.address, engine.auth.matrixReady])).toEqual([active, true]);

  await page.evaluate(() => engine.auth.logout());
  await expectLeft([...people, ...secrets]);

  // a logout during the sign-in
  await page.evaluate(async (phrase) => {
    await engine.auth.login(phrase);
    await engine.auth.logout();
  }, secret);
  await expectLeft([...people, ...secrets]);
});

test("a chat that is being created during a switch doesn't appear in the next account", async () => {
  const [anna, ben] = [await newPerson(net, "Anna"), await newPerson(net, "Ben")];
  const { page } = anna;
  const clara = newPhrase();
  net.controls.platform.createAccount({ secret: clara, name: "Clara" });
  await page.evaluate((phrase) => engine.auth.addAccount(phrase), clara);
  await whenConnected(page);

  await page.evaluate((own) => engine.auth.switchAccount(own), anna.address);
  await whenConnected(page);

  net.controls.homeserver.delay("/createRoom", 1000, 1);
  const asked = page.waitForRequest("**/createRoom");
  const starting = page.evaluate((address) => engine.contacts.getOrCreateRoom(address), ben.address);
  await asked;
  await page.evaluate((other) => engine.auth.switchAccount(other), accountFromPhrase(clara).address);
  await starting;
  await whenConnected(page);
  const claras = await page.evaluate(async () => {
    const { activeRoomId, getDbKit, sortedRooms } = engine.chat;
    return { open: activeRoomId, listed: [...sortedRooms], stored: await getDbKit().db.rooms.toArray() };
  });
  expect(claras).toEqual({ open: null, listed: [], stored: [] });
});

test("messages that are being sent arrive, even if their sender switches accounts or signs out", async () => {
  const [anna, ben] = [await newPerson(net, "Anna"), await newPerson(net, "Ben")];
  const { page, profile } = anna;
  await profile.clock.install();
  await page.reload();
  await whenConnected(page);
  const roomId = await directRoom(anna, ben);
  await act(anna, "sendText", roomId, "Hello");
  await directRoom(ben, anna);
  await messageOf(ben, roomId, "Hello");

  const sendAndLeave = async (texts: string[], leave: () => Promise<unknown>) => {
    await profile.clock.pauseAt(Date.now() + 60_000); // stops all timeouts
    for (const text of texts) await act(anna, "sendText", roomId, text);
    const leaving = leave();
    for (const text of texts) await messageOf(ben, roomId, text);
    await profile.clock.resume();
    await leaving;
  };
  await sendAndLeave(["one", "two"], () => page.evaluate((phrase) => engine.auth.addAccount(phrase), newPhrase()));
  await page.evaluate((own) => engine.auth.switchAccount(own), anna.address);
  await whenConnected(page);
  await act(anna, "sendText", roomId, "Here again");
  await messageOf(ben, roomId, "Here again"); // shows that this tab sends the messages
  await sendAndLeave(["three", "four"], () => page.evaluate(() => engine.auth.logout()));
});

test("no chat can be started with a mistyped or unregistered address", async () => {
  const [anna, ben] = [await newPerson(net, "Anna"), await newPerson(net, "Ben")];
  const start = (address: string) => anna.page.evaluate((one) => engine.contacts.getOrCreateRoom(one), address);
  const mistyped = ben.address.slice(0, -1) + (ben.address.endsWith("1") ? "2" : "1");
  for (const address of [mistyped, accountFromPhrase(newPhrase()).address])
    expect(await start(address), address).toBeNull();
  expect(await anna.page.evaluate(() => engine.service().getRooms().length)).toBe(0);
  expect(await start(ben.address)).toBeTruthy();
});

test("allows five accounts, activates the one chosen last, and counts the unread messages of the others", async () => {
  const [anna, ben] = [await newPerson(net, "Anna"), await newPerson(net, "Ben")];
  const roomId = await directRoom(anna, ben);
  await directRoom(ben, anna);
  await anna.profile.clock.install();
  const { page } = anna;
  await page.reload(); // no conversation is open
  await whenConnected(page);
  await act(ben, "sendText", roomId, "one");
  await messageOf(anna, roomId, "one");

  const others = [1, 2, 3, 4].map(newPhrase);
  const add = (phrase: string) => page.evaluate((secret) => engine.auth.addAccount(secret), phrase);
  for (const phrase of others) expect(await add(phrase)).toEqual({ error: null });
  expect(await add(others[0])).toEqual({ error: "Account already added" });
  expect(await add(newPhrase())).toEqual({ error: "Maximum 5 accounts allowed" });

  const switchTo = (addresses: string[]) =>
    page.evaluate((all) => Promise.all(all.map((one) => engine.auth.switchAccount(one))), addresses);
  const [first, second, third] = others.map((phrase) => accountFromPhrase(phrase).address);
  await switchTo([first, anna.address, second, first, third]);
  await whenConnected(page);
  const shown = () =>
    page.evaluate(() => [engine.auth.address, engine.service().getUserId(), engine.chat.storedRoomMap.size]);
  expect(await shown()).toEqual([third, expect.stringContaining(hexEncodeName(third).toLowerCase()), 0]);

  const unread = (address: string) => page.evaluate((one) => engine.auth.getBackgroundUnreadCount(one), address);
  await anna.profile.clock.fastForward(30_000);
  await waitFor(async () => expect(await unread(anna.address)).toBe(1));
  await act(ben, "sendText", roomId, "two");
  await messageOf(ben, roomId, "two");
  await anna.profile.clock.fastForward(60_000);
  await waitFor(async () => expect(await unread(anna.address)).toBe(2));
  expect(await unread(first)).toBe(0);

  await switchTo([anna.address]);
  await whenConnected(page);
  await act(anna, "open", roomId);
  await messageOf(anna, roomId, "two");
  expect(await unread(anna.address)).toBe(0);
});

test("a failed start shows the stored chats, and is retried until the server responds", async () => {
  const [anna, ben] = [await newPerson(net, "Anna"), await newPerson(net, "Ben")];
  const roomId = await directRoom(anna, ben);
  const { homeserver } = net.controls;
  await Promise.all([homeserver.stopPort("main"), homeserver.stopPort("mirror")]);
  await anna.profile.clock.install();
  await anna.page.reload();
  await anna.page.waitForFunction(() => globalThis.engine?.auth.chatStart === "failed");
  expect(await anna.page.evaluate(() => engine.chat.sortedRooms.map(({ id }) => id))).toEqual([roomId]);
  await homeserver.startPort("mirror");
  await anna.profile.clock.fastForward(60_000);
  await whenConnected(anna.page);
});

/** The profile on the chain. */
async function profileOf(address: string): Promise<Record<string, string>> {
  const [{ host, port }] = net.settings.proxies!;
  const response = await fetch(`http://${host}:${port}/rpc/getuserprofile`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ method: "getuserprofile", parameters: [[address]] }),
  });
  return (await response.json()).data[0];
}

test("publishing keys or an edit keeps the other fields of the profile, and a rejected edit changes nothing", async () => {
  const { platform } = net.controls;
  const secret = newPhrase();
  const { address } = accountFromPhrase(secret);
  const kept = { n: "Dana", s: "dana.example", b: '[{"cur":"nuvot","add":"P1"}]', r: "PReferrer" };
  platform.publish(address, "userInfo", { ...kept, l: "ru", a: "Old words", i: "", k: "" });
  platform.giveCoins(address, 1);
  platform.mine();
  const { page } = await signIn(net, secret);
  await waitFor(async () => expect((await profileOf(address)).k?.split(",")).toHaveLength(12));
  expect(await profileOf(address)).toMatchObject({ ...kept, a: "Old words" });
  const { k } = await profileOf(address);

  const edit = (fields: object) =>
    page.evaluate(async (given) => {
      const result = await engine.auth.editUserData(given);
      return result?.success ? "published" : result?.reason;
    }, fields);
  expect(await edit({ about: "New words" })).toBe("published");
  await waitFor(async () => expect(await profileOf(address)).toMatchObject({ ...kept, k, a: "New words" }));

  platform.fail("sendrawtransactionwithmessage", { error: 18 }, 2);
  expect(await edit({ name: "Taken" })).toBe("rejected");
  expect(await page.evaluate(() => engine.auth.userInfo)).toMatchObject({ name: "Dana", about: "New words" });
  expect(await edit({ about: "Last words" })).toBe("published"); // by the same queue
  platform.mine();
  await waitFor(async () => expect(await profileOf(address)).toMatchObject({ n: "Dana", a: "Last words" }));

  const older = await profileOf(address);
  expect(await edit({ about: "" })).toBe("published");
  platform.answer("getuserprofile", [older]); // as from a lagging node
  await page.reload();
  await page.waitForFunction(() => globalThis.engine?.auth.userInfo);
  expect(await page.evaluate(() => engine.auth.userInfo)).toMatchObject({ name: "Dana", about: "" });
});
