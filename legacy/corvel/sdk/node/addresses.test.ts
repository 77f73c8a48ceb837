import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Transaction } from "#entities/platform/records/index";
import { alice, answerOf, boris, openHost } from "../../testHost";

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => {
  host = await openHost();
  host.signIn(alice);
});
afterEach(() => host.end());

/** Simulates a reload for the same account. */
async function reload() {
  const { addresses, address } = host.app.platform.sdk;
  addresses.forget();
  const deriving = vi.spyOn(address, "dumpKeys");
  await answerOf(addresses.init);
  const count = deriving.mock.calls.length;
  deriving.mockRestore();
  return { addresses: addresses.storage.addresses, count };
}

test("an account has ten addresses, which are derived once; foreign ones in the storage are ignored", async () => {
  const first = await reload();
  expect([first.count, first.addresses.length]).toEqual([10, 10]);
  expect(first.addresses[0]).toMatch(/^Z/);
  expect(await reload()).toEqual({ addresses: first.addresses, count: 0 });

  const list = `${alice.address}wallets2`;
  host.stored.set(list, JSON.stringify(first.addresses.with(3, "Zattacker")));
  expect(await reload()).toEqual(first);
  host.stored.set(`${alice.address}addressesNum`, "1e9");
  expect(await reload()).toMatchObject({ addresses: first.addresses });

  const { address } = host.app.platform.sdk;
  const other = address.hvra(address.dumpKeys(0).publicKey)!.address;
  expect(other).not.toBe(alice.address);
  expect(address.hvra()!.address).toBe(alice.address);
});

test("coins on a new address belong to the account after a reload, and can be spent", async () => {
  await reload();
  const { addresses } = host.app.platform.sdk;
  for (const used of addresses.storage.addresses) host.controls.giveCoins(used, 0.1);
  host.controls.mine();
  const [fresh] = await answerOf(addresses.addNewWalletAddress);
  host.controls.giveCoins(fresh, 5);
  host.controls.mine();
  expect((await reload()).addresses).toHaveLength(11);

  const queue = host.app.Actions;
  await queue.prepare();
  const account = queue.addAccount(alice.address);
  await account.updateUnspents();
  const payment = new Transaction();
  payment.source.set([fresh]);
  payment.reciever.set([{ address: boris.address, amount: 2 }]);
  const action = queue.addAction(alice.address, payment);
  await action.processingWithIteractions(true);
  expect(action.transaction).toMatch(/^[\da-f]{64}$/);
});

test("an address that is requested before the list is loaded doesn't shorten the list", async () => {
  const { addresses } = await reload();
  host.app.platform.sdk.addresses.forget();
  expect(host.app.platform.sdk.addresses.getRandomAddress()).toBe(addresses[0]);
  expect((await reload()).addresses).toEqual(addresses);
});
