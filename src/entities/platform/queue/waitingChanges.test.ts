/** What becomes of a change whose coins wait for a block. */
import { beforeEach, expect, test } from "vitest";
import { Subscribe, Unsubscribe, UserInfo } from "../records/index.ts";
import { address, chain, disturb, fund, minutes, openPage, rejectWith } from "./testPages.ts";

function profile(name: string): UserInfo {
  const record = new UserInfo();
  record.name.set(name);
  record.keys.set(Array(12).fill("key"));
  return record;
}
const shownName = () => chain.social.profiles.get(address)!.data.n;

beforeEach(() => {
  chain.publish(address, { kind: "userInfo", data: profile("Alice").export() });
  fund(0.0009); // the change of so little is not split
});

test("whoever unfollows while all coins wait hears so", async () => {
  const page = openPage();
  const change = (Kind: typeof Subscribe | typeof Unsubscribe) => {
    const record = new Kind();
    record.address.set("PR7srzZt4EfcNb3s27grgmiG8aB9vYNV82");
    return page.addActionAndSendIfCan(record, null, address);
  };
  await change(Subscribe);
  await expect(change(Unsubscribe)).rejects.toBe("actions_noinputs_wait");
});

test("a second profile change that a node puts off goes out once a block has the first", async () => {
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
