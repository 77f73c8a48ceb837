/** Profile edits whose inputs are not mined yet. */
import { beforeEach, expect, test } from "vitest";
import { sendProfile } from "#entities/platform/profileEdit";
import { Subscribe, Unsubscribe, UserInfo } from "#entities/platform/records/index";
import type { Actions } from "./queue";
import { address, chain, disturb, fund, minutes, openPage, rejectWith, storage } from "./testPages";

function profile(name: string): UserInfo {
  const record = new UserInfo();
  record.name.set(name);
  record.keys.set(Array(12).fill("key"));
  return record;
}
const edit = async (page: Actions, name: string) =>
  expect(await sendProfile(page, address, profile(name))).toHaveProperty("success", true);
const shownName = () => chain.social.profiles.get(address)!.data.n;

beforeEach(() => {
  chain.publish(address, { kind: "userInfo", data: profile("Alice").export() });
  fund(0.0009); // too little for several change outputs
});

test("unfollowing fails with the reason while all outputs await confirmations", async () => {
  const page = openPage();
  const change = (Kind: typeof Subscribe | typeof Unsubscribe) => {
    const record = new Kind();
    record.address.set("PR7srzZt4EfcNb3s27grgmiG8aB9vYNV82");
    return page.addActionAndSendIfCan(record, null, address);
  };
  await change(Subscribe);
  await expect(change(Unsubscribe)).rejects.toBe("actions_noinputs_wait");
});

test("a second profile edit that a node postpones is sent once the first is mined", async () => {
  const page = openPage();
  await page.addActionAndSendIfCan(profile("Anna"), null, address);
  disturb.sendrawtransactionwithmessage = [rejectWith(28)];
  await page.addActionAndSendIfCan(profile("Berta"), null, address);
  for (let i = 0; i < 3; i++) {
    chain.mine();
    await minutes(2);
  }
  expect(shownName()).toBe("Berta");
});

/** A page whose device has a slow clock, which the page finds out only after the start. */
function openSlowPage(): Actions {
  const page = openPage();
  chain.clockShift = 600;
  page.app.platform.timeDifference = 600;
  return page;
}

test.each([
  ["is sent by a page that opens a day later", "Berta", 24],
  ["is not sent weeks later", "Anna", 400],
  ["is superseded by a newer one of another device", "Phone", 1],
])("a second profile edit that waits for outputs %s", async (_what, name, hours) => {
  const page = openSlowPage();
  for (const edited of ["Anna", "Ann", "Berta"]) await edit(page, edited);
  page.destroy();
  chain.mine();
  const left = [...storage];
  await minutes(hours * 60);
  if (name === "Phone") {
    storage.clear();
    const phone = openPage();
    await edit(phone, name);
    phone.destroy();
    chain.mine();
  }
  for (const [key, text] of left) storage.set(key, text);
  openPage();
  await minutes(5);
  chain.mine();
  expect(shownName()).toBe(name);
});

test("a waiting profile edit supersedes an earlier one of another device, though this clock is slow", async () => {
  const phone = openSlowPage();
  await edit(phone, "Phone");
  phone.destroy();
  chain.mine();
  storage.clear();
  await minutes(5);
  const page = openSlowPage();
  for (const name of ["Anna", "Berta"]) await edit(page, name);
  for (let i = 0; i < 3; i++) {
    await minutes(2);
    chain.mine();
  }
  expect(shownName()).toBe("Berta");
});
