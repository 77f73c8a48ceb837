/** What becomes of a change whose coins wait for a block. */
import { beforeEach, expect, test } from "vitest";
import { Subscribe, Unsubscribe, UserInfo } from "../records/index.ts";
import { address, chain, fund, openPage } from "./testPages.ts";

function profile(name: string): UserInfo {
  const record = new UserInfo();
  record.name.set(name);
  record.keys.set(Array(12).fill("key"));
  return record;
}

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
