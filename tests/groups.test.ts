/** Groups on the built page, from their creation to their deletion. */
import { devices, type Page } from "playwright";
import { expect, test } from "vitest";
import { hexEncodeName } from "#entities/platform/hexName";
import { useChromium } from "./chromium";
import { control, newAccount, newGroups, readSettings, signIn, signInElsewhere } from "./people";
import { button, openChat, messageWith, sendMessage } from "./steps";

useChromium();

async function manage(page: Page, person: string, action: string): Promise<void> {
  await page.getByRole("region", { name: "Members" }).getByRole("button", { name: person, exact: true }).click();
  await page.getByRole("menuitem", { name: action }).click();
}

test("a group is created, managed by two admins, and deleted for all members", async () => {
  const accounts = await Promise.all(["Sofia Marin", "Anna Petrova", "Mark Weber"].map(newAccount));
  const [sofia, anna, mark] = await Promise.all([
    signIn(accounts[0], { viewport: { width: 1200, height: 900 } }),
    signIn(accounts[1], devices["Pixel 7"]),
    signIn(accounts[2]),
  ]);

  await button(sofia, "New group").click();
  const search = sofia.getByRole("searchbox", { name: "Search users..." });
  const searchTop = async () => (await search.boundingBox())!.y;
  const before = await searchTop();
  for (const name of ["Anna Petrova", "Mark Weber"]) {
    await search.fill(name);
    await sofia.getByRole("checkbox", { name }).click();
  }
  expect(await searchTop()).toBe(before); // the list doesn't move while the user selects members
  await button(sofia, "Next").click();
  await sofia.keyboard.press("Escape"); // back to the members, who stay selected
  await button(sofia, "Next").click();
  await sofia.getByRole("textbox", { name: "Group name" }).fill("Paddling club");
  await sofia.keyboard.press("Enter");
  await sendMessage(sofia, "Who takes the boats?");
  for (const page of [anna, mark]) {
    await openChat(page, "Paddling club");
    await page.getByText("Sofia Marin invited you").waitFor();
    await button(page, "Accept").click();
    await messageWith(page, "Who takes the boats?").waitFor();
  }

  await button(sofia, "Information").click();
  await manage(sofia, "Anna Petrova", "Make admin");
  await button(sofia, "Make admin").click();
  await manage(sofia, "Mark Weber", "Mute in chat");
  await mark.getByText("You are muted in this group").waitFor();

  await button(anna, "Information").click();
  await manage(anna, "Mark Weber", "Remove from group");
  await anna
    .getByRole("dialog", { name: "Remove Mark Weber from the group?" })
    .getByText("Remove", { exact: true })
    .click();
  await mark.getByText("No conversations yet").waitFor();
  expect(await button(anna, "Delete group").count()).toBe(0); // she has less power than Sofia

  await button(sofia, "Delete group").click();
  await button(sofia, /^Delete$/).click();
  for (const page of [sofia, anna]) await page.getByText("No conversations yet").waitFor();
});

test("explains why a message waits: no other member, missing keys, or a room that became public", async () => {
  const accounts = await Promise.all(["Lena Vogel", "Oleg Sorin"].map(newAccount));
  const [lena, oleg] = await Promise.all(accounts.map((account) => signIn(account)));
  const settings = await readSettings();
  const [roomId] = await newGroups(settings, ["Night shift"], accounts[0]);
  await openChat(lena, "Night shift");
  await sendMessage(lena, "Anybody here?");
  await lena.getByText("Nobody else is in this group.").waitFor();

  const call = await signInElsewhere(settings, accounts[0]);
  const inRoom = (path: string) => `rooms/${encodeURIComponent(roomId)}/${path}`;
  const userId = `@${hexEncodeName(accounts[1].address)}:${settings.matrixServerName}`;
  await call("POST", inRoom("invite"), { user_id: userId });
  await openChat(oleg, "Night shift");
  await button(oleg, "Accept").click();
  await messageWith(oleg, "Anybody here?").waitFor();

  const radomir = await newAccount("Radomir Brod");
  await control("publish", radomir.address, "userInfo", {
    n: "Radomir Brod",
    l: "en",
    a: "",
    s: "",
    i: "",
    b: "[]",
    r: "",
    k: "",
  });
  await control("mine");
  await call("POST", inRoom("invite"), { user_id: `@${hexEncodeName(radomir.address)}:${settings.matrixServerName}` });
  await lena.getByText("Radomir Brod won't be able to read what you write now").waitFor();
  await sendMessage(lena, "Without Radomir");
  await messageWith(oleg, "Without Radomir").waitFor();

  await call("PUT", inRoom("state/m.room.join_rules"), { join_rule: "public" });
  await button(oleg, "Information").click();
  await oleg.getByText("Messages in this room are not encrypted").waitFor();
  await oleg.keyboard.press("Escape");
  await sendMessage(oleg, "Only for you");
  const row = oleg.getByRole("listitem", { name: "Night shift" });
  await row.getByText("Waiting for your answer").waitFor();
  await button(oleg, "Yes").click();
  await messageWith(lena, "Only for you").waitFor();
});
