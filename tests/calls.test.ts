/** Calls between two users of the built page. */
import { expect, test } from "vitest";
import { fakeDevices } from "../tools/browser.js";
import { waitForToast, useChromium } from "./chromium";
import { startChat, newAccount, signIn } from "./people";
import { button, chooseChatAction, countPlayingVideos } from "./steps";

const CAPTURE_THIS_TAB = "--auto-select-tab-capture-source-by-title=Kavro";
useChromium({ args: [...fakeDevices, "--allow-loopback-in-peer-connection", CAPTURE_THIS_TAB] });

test("a video call is accepted, minimised and ended, and both users see it in their chat", async () => {
  const [wanda, xaver] = await Promise.all([newAccount("Wanda"), newAccount("Xaver")]);
  const [her, him] = await Promise.all([signIn(wanda), signIn(xaver)]);
  await startChat([her, "Wanda"], [him, "Xaver"]);

  await chooseChatAction(her, "Video call");
  await him.getByRole("alertdialog", { name: "Incoming video call: Wanda" }).waitFor();
  await button(him, "Accept").click();
  for (const page of [her, him]) await expect.poll(() => countPlayingVideos(page)).toBe(2);

  await button(her, "Share screen").press("Enter");
  for (const page of [her, him]) await expect.poll(() => countPlayingVideos(page)).toBe(3);
  await button(her, "Stop sharing").press("Enter");
  for (const page of [her, him]) await expect.poll(() => countPlayingVideos(page)).toBe(2);

  await her.evaluate(() => {
    const own = [...document.querySelectorAll("video")].at(-1)!;
    for (const track of (own.srcObject as MediaStream).getVideoTracks()) track.stop();
    navigator.mediaDevices.dispatchEvent(new Event("devicechange")); // her camera was pulled out
  });
  await him.getByText("Camera is off").waitFor();
  await button(her, "Turn camera on").press("Enter");
  await expect.poll(() => countPlayingVideos(him)).toBe(2);

  await her.keyboard.press("Escape");
  await button(her, "Return").waitFor();
  await button(him, "Hang up").press("Enter"); // the button may be hidden until it gets the focus
  await button(her, /^Outgoing call — .*Call back$/).waitFor();
  await button(him, /^Incoming call — .*Call back$/).waitFor();
  await expect.poll(() => button(her, "Return").count()).toBe(0);
});

test("calling a user who is in another call shows that they are busy, and they get a missed call", async () => {
  const [yana, zeno, adam] = await Promise.all(["Yana", "Zeno", "Adamo"].map(newAccount));
  const [her, him, other] = await Promise.all([yana, zeno, adam].map((account) => signIn(account)));
  await startChat([her, "Yana"], [him, "Zeno"]);
  await startChat([other, "Adamo"], [him, "Zeno"]);

  await button(her, "Voice call").click();
  await button(him, "Accept").click();
  await button(him, "Hang up").waitFor();
  await button(other, "Voice call").click();
  await waitForToast(other, "Busy");
  await button(other, /^Outgoing call — Missed/).waitFor();
  await button(him, "Hang up").press("Enter");
  await button(him, /^Incoming call — Missed/).waitFor();
});

test("asks before switching or adding an account during a call", async () => {
  const [first, second, xenia] = await Promise.all(["Adalbert", "Brunhild", "Xenia"].map(newAccount));
  const [page, other] = await Promise.all([signIn(first), signIn(xenia)]);
  const tab = (name: string) => button(page.getByRole("navigation", { name: "Main navigation" }), name);
  const firstAccount = button(page.getByRole("list", { name: "Accounts" }), /^Adalbert/);
  await tab("Settings").click();
  await button(page, "Add account").click();
  await page.getByRole("dialog").getByRole("textbox").fill(second.phrase);
  await page.keyboard.press("Enter");
  await firstAccount.waitFor();
  await tab("Chats").click();
  await startChat([page, "Brunhild"], [other, "Xenia"]);
  await button(page, "Voice call").click();
  await button(other, "Accept").click();
  await button(page, "Mute").waitFor();
  await page.keyboard.press("Escape");

  await tab("Settings").click();
  for (const choice of [button(page, "Add account"), firstAccount]) {
    await choice.click();
    await button(page.getByRole("dialog", { name: "In call with Xenia" }), "Cancel").click();
  }
  await button(page, "Return").waitFor();
  await firstAccount.click();
  await button(page.getByRole("dialog"), "Hang up").click();
  await button(other, /^Incoming call — .*Call back$/).waitFor();
});
