/** Profile edits whose inputs are not mined yet. */
import { beforeEach, describe, expect, test } from "vitest";
import { sendProfile } from "#entities/platform/profileEdit";
import { Subscribe, Unsubscribe } from "#entities/platform/records/index";
import type { Actions } from "./queue";
import {
  address,
  chain,
  fund,
  minutes,
  nextReplies,
  openPage,
  profile,
  registerAccount,
  rejectWith,
  switchDevice,
} from "./testPages";

/** Changes the name. The user sees a success even if the profile waits for outputs. */
const rename = async (page: Actions, name: string) =>
  expect(await sendProfile(page, address, profile(name))).toHaveProperty("success", true);
const nameOnChain = () => chain.social.profiles.get(address)!.data.n;

beforeEach(() => {
  registerAccount();
  fund(0.0009); // too little for several change outputs
});

test("unfollowing fails with the reason while all outputs await confirmations", async () => {
  const page = openPage();
  const send = (Kind: typeof Subscribe | typeof Unsubscribe) => {
    const record = new Kind();
    record.address.set("PR7srzZt4EfcNb3s27grgmiG8aB9vYNV82");
    return page.addActionAndSendIfCan(record, null, address);
  };
  await send(Subscribe);
  await expect(send(Unsubscribe)).rejects.toBe("actions_noinputs_wait");
});

test("a second profile edit that a node postpones is sent once the first is mined", async () => {
  const page = openPage();
  await page.addActionAndSendIfCan(profile("Anna"), null, address);
  nextReplies.sendrawtransactionwithmessage = [rejectWith(28)];
  await page.addActionAndSendIfCan(profile("Berta"), null, address);
  for (let i = 0; i < 3; i++) {
    chain.mine();
    await minutes(2);
  }
  expect(nameOnChain()).toBe("Berta");
});

/** Opens a page on a device whose clock is ten minutes slow, which the page finds out only after the start. */
function openPageWithSlowClock(): Actions {
  const page = openPage();
  chain.clockShift = 600;
  page.app.platform.timeDifference = 600;
  return page;
}

describe("a profile edit that waits for outputs when the page closes", () => {
  /** Only the first of these edits is sent: it spends the only output. */
  async function editAndClose(): Promise<void> {
    const page = openPageWithSlowClock();
    for (const name of ["Anna", "Ann", "Berta"]) await rename(page, name);
    page.destroy();
    chain.mine();
  }
  async function reopen(): Promise<void> {
    openPage();
    await minutes(5);
    chain.mine();
  }

  test.each([
    ["is sent by a page that opens a day later", 24, "Berta"],
    ["is not sent weeks later", 400, "Anna"],
  ])("%s", async (_what, hours, expected) => {
    await editAndClose();
    await minutes(hours * 60);
    await reopen();
    expect(nameOnChain()).toBe(expected);
  });

  test("is superseded by a newer one of another device", async () => {
    await editAndClose();
    await minutes(60);
    const returnToDevice = switchDevice();
    const phone = openPage();
    await rename(phone, "Phone");
    phone.destroy();
    chain.mine();
    returnToDevice();
    await reopen();
    expect(nameOnChain()).toBe("Phone");
  });
});

test("a waiting profile edit supersedes an earlier one of another device, though this clock is slow", async () => {
  const phone = openPageWithSlowClock();
  await rename(phone, "Phone");
  phone.destroy();
  chain.mine();
  switchDevice();
  await minutes(5);
  const page = openPageWithSlowClock();
  for (const name of ["Anna", "Berta"]) await rename(page, name);
  for (let i = 0; i < 3; i++) {
    await minutes(2);
    chain.mine();
  }
  expect(nameOnChain()).toBe("Berta");
});
