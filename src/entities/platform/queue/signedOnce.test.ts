/** Signed transactions are mined once and in order, though a node withholds or drops them or is slow. */
import { beforeEach, expect, test, vi } from "vitest";
import { Comment, Subscribe, Unsubscribe, UserInfo, type ChainRecord } from "#entities/platform/records/index";
import {
  address,
  chain,
  disconnected,
  disturb,
  fund,
  hang,
  minutes,
  openPage,
  rejectWith,
  second,
  storage,
  withhold,
} from "./testPages";

const SEND = "sendrawtransactionwithmessage";
const friend = "PR7srzZt4EfcNb3s27grgmiG8aB9vYNV82";
const sent = () =>
  [...chain.transactions.values()].filter(({ record, author }) => record && author === address).slice(1);

function profile(name: string): UserInfo {
  const record = new UserInfo();
  record.name.set(name);
  record.keys.set(Array(12).fill("key"));
  return record;
}
function comment(text: string, id = ""): Comment {
  const record = new Comment("a".repeat(64));
  record.message.set(text);
  record.id = id;
  return record;
}
function follow(Kind: typeof Subscribe | typeof Unsubscribe): ChainRecord {
  const record = new Kind();
  record.address.set(friend);
  return record;
}

beforeEach(() => {
  chain.publish(address, { kind: "userInfo", data: profile("Alice").export() });
  fund(1, 1, 1, 1);
  second.answer = (_method, call) => call();
});

test.each([0, 3])(
  "a comment is mined though one node withholds it and reports %i confirmations",
  async (confirmations) => {
    const page = openPage();
    const keep = () => page.addAccount(address).actions.value[0].txid!;
    disturb[SEND] = Array(999).fill(keep);
    disturb.getrawtransaction = Array(999).fill(() => ({ txid: keep(), confirmations, vin: [], vout: [] }));
    second.answer = disconnected;
    await page.addActionAndSendIfCan(comment("hello"), null, address);
    expect(sent()).toHaveLength(0);
    second.answer = (_method, call) => call();
    await minutes(2);
    expect(sent()).toHaveLength(1);
  },
);

test.each<[string, typeof second.answer]>([
  ["never responds", disconnected],
  [
    "is far behind",
    (method, call) => {
      if (method === "getmissedinfo") return [{ time: 0 }];
      return method === "getrawtransaction" ? rejectWith(-5)() : call();
    },
  ],
])("a comment is completed though one node %s", async (_how, answer) => {
  second.answer = answer;
  const page = openPage();
  const action = await page.addActionAndSendIfCan(comment("hello"), null, address);
  chain.mine();
  await minutes(2);
  expect(action.completed).toBe(true);
});

test.each([0, 5000])("a comment is sent once though one node doesn't know it and the other takes %i ms", async (ms) => {
  const slowly = async (call: () => unknown) => {
    try {
      return call();
    } finally {
      await new Promise((resolve) => setTimeout(resolve, ms));
    }
  };
  disturb[SEND] = Array(99).fill(slowly);
  second.answer = (method, call) => {
    if (method === SEND) rejectWith(-25)();
    return method === "getrawtransaction" ? rejectWith(-5)() : call();
  };
  void openPage().addActionAndSendIfCan(comment("hello"), null, address);
  for (let i = 0; i < 15; i++) {
    await minutes(1);
    chain.mine();
  }
  expect(sent()).toHaveLength(1);
});

test.each<[string, ChainRecord, ChainRecord]>([
  ["a profile", profile("Anna"), profile("Berta")],
  ["an edit", comment("old", "b".repeat(64)), comment("new", "b".repeat(64))],
  ["a follow", follow(Subscribe), follow(Unsubscribe)],
])("%s that is mined late doesn't undo a newer one, even after a reload", async (_kind, older, newer) => {
  const late: (() => unknown)[] = [];
  const delay = withhold(late, hang);
  disturb[SEND] = Array(9).fill(delay);
  second.answer = (method, call) => (method === SEND ? delay(call) : call());
  for (const isReloaded of [false, true]) {
    const page = openPage();
    page.addAccount(address);
    if (!isReloaded) void page.addActionAndSendIfCan(older, null, address);
    await minutes(0.03);
    if (!isReloaded) page.destroy();
  }
  const page = openPage();
  await minutes(0.03);
  disturb[SEND] = [];
  second.answer = (_method, call) => call();
  await page.addActionAndSendIfCan(newer, null, address);
  expect(late).toHaveLength(6); // each page has asked both nodes
  for (const arrive of late) expect(arrive).toThrow("missing or spent");
  await minutes(5);
  chain.mine();
  openPage();
  await minutes(30);
  expect(sent().map(({ record }) => record!.data)).toEqual([newer.export()]);
});

test("an edit that is still being broadcast is superseded by a newer one", async () => {
  const page = openPage();
  const delay = async (call: () => unknown) => {
    await new Promise((resolve) => setTimeout(resolve, 20_000));
    return call();
  };
  disturb[SEND] = [delay];
  second.answer = (method, call) => (method === SEND ? delay(call) : call());
  await page.addAccount(address).isRegistered();
  void page.addActionAndSendIfCan(profile("Anna"), null, address).catch(() => {});
  await minutes(0.1);
  second.answer = (_method, call) => call();
  await page.addActionAndSendIfCan(profile("Berta"), null, address);
  await minutes(30);
  expect(sent().map(({ record }) => record!.data.n)).toEqual(["Berta"]);
});

test("a tab that broadcasts an older edit learns of the newer one", async () => {
  const [page, other] = [openPage(), openPage()];
  await page.addAccount(address).isRegistered();
  const { id } = await page.addActionAndSendIfCan(profile("Anna"), null, address);
  other.readOtherTabs();
  const older = other.getActionById(id)!;
  page.addAction(address, profile("Berta"));
  await minutes(0.01);
  older.markChecked(true);
  older.announce();
  page.readOtherTabs();
  expect([page, other].map((tab) => tab.getActionById(id)!.settings.isOutdated)).toEqual([true, true]);
});

test("an edit is sent though the older one is mined during the broadcast", async () => {
  const page = openPage();
  const account = page.addAccount(address);
  await account.isRegistered();
  second.answer = (method, call) => (method === SEND ? hang() : call());
  await page.addActionAndSendIfCan(profile("Anna"), null, address);
  disturb[SEND] = [hang];
  void page.addActionAndSendIfCan(profile("Berta"), null, address);
  await minutes(0.05);
  chain.mine();
  void account.loadUnspents();
  await minutes(10);
  expect(sent().map(({ record }) => record!.data.n)).toEqual(["Anna", "Berta"]);
});

test("an edit that one node keeps while the other is offline doesn't undo a newer one, even after a reload", async () => {
  const kept: (() => unknown)[] = [];
  disturb[SEND] = [withhold(kept, () => page.addAccount(address).actions.value[0].txid)];
  second.answer = disconnected;
  let page = openPage();
  await page.addActionAndSendIfCan(profile("Anna"), null, address);
  page.destroy();
  page = openPage();
  await page.addActionAndSendIfCan(profile("Berta"), null, address);
  expect(kept[0]).toThrow("missing or spent");
  expect(sent().map(({ record }) => record!.data.n)).toEqual(["Berta"]);
});

test.each([
  ["has", true],
  ["will have", false],
])(
  "a profile signed without a connection doesn't undo another device's newer one, which a block %s",
  async (_, isMined) => {
    const phone = openPage();
    disturb[SEND] = Array(99).fill(disconnected);
    second.answer = disconnected;
    await phone.addActionAndSendIfCan(profile("Phone"), null, address);
    expect(phone.addAccount(address).actions.value[0].hex).toBeTruthy();
    phone.destroy();
    const left = [...storage];
    storage.clear();
    delete disturb[SEND];
    second.answer = (_method, call) => call();

    await minutes(5);
    const laptop = openPage();
    await laptop.addActionAndSendIfCan(profile("Laptop"), null, address);
    if (isMined) chain.mine();
    laptop.destroy();
    storage.clear();
    for (const [name, text] of left) storage.set(name, text);
    openPage();
    await minutes(5);
    chain.mine();
    expect(chain.social.profiles.get(address)).toMatchObject({ data: { n: "Laptop" } });
  },
);

test.each([
  ["", false],
  [" in more transactions than can be looked through", true],
])("a comment is sent though another device has spent its inputs%s and one node is offline", async (_how, areMany) => {
  const page = openPage();
  const Logger = { error: vi.fn() };
  Object.assign(page.app, { Logger });
  await page.addAccount(address).loadUnspents();
  const stored = [...storage];
  storage.clear();
  const device = openPage();
  for (const round of [1, 2, 3]) {
    for (const text of ["one", "two", "three", "four"])
      await device.addActionAndSendIfCan(comment(`${text} ${round}`), null, address);
    await minutes(60);
    for (let i = 0; i < 12; i++) chain.mine();
    await device.addAccount(address).loadUnspents();
  }
  device.destroy();
  storage.clear();
  for (const [key, value] of stored) storage.set(key, value);
  second.answer = disconnected;
  let now = 0;
  if (areMany) vi.spyOn(performance, "now").mockImplementation(() => (now += 2000)); // the time limit cuts the search short
  await page.addAccount(address).loadUnspents();
  void page.addActionAndSendIfCan(comment("five"), null, address);
  await minutes(1);
  expect(sent()).toHaveLength(13);
  expect(Logger.error).not.toHaveBeenCalled();
});

test("a rejection is reported once, not again after a reload", async () => {
  disturb[SEND] = [rejectWith(26)];
  delete second.answer;
  let page = openPage();
  await expect(page.addActionAndSendIfCan(comment("hello"), null, address)).rejects.toBe(26);
  page.destroy();
  page = openPage();
  const onStatus = vi.fn();
  page.on("actionFiltered", ({ action }) => onStatus(action.rejected));
  await openPage().addActionAndSendIfCan(comment("other"), null, address);
  page.readOtherTabs();
  expect(onStatus).toHaveBeenCalled();
  expect(onStatus).not.toHaveBeenCalledWith(26);
});

test("a comment that a node refuses but keeps is not mined twice", async () => {
  delete second.answer;
  const page = openPage();
  for (const text of ["one", "two", "three"]) {
    const kept: (() => unknown)[] = [];
    disturb[SEND] = [withhold(kept, rejectWith(-25))];
    await page.addActionAndSendIfCan(comment(text), null, address);
    try {
      kept[0]();
    } catch {} // it refuses what conflicts with another
    chain.mine();
    await page.addAccount(address).loadUnspents();
  }
  expect(sent()).toHaveLength(3);
});

test("a refused comment that is mined after all is not duplicated when it is written again", async () => {
  const page = openPage();
  const kept: (() => unknown)[] = [];
  disturb[SEND] = [withhold(kept, rejectWith(64))];
  second.answer = disconnected;
  await expect(page.addActionAndSendIfCan(comment("hello"), null, address)).rejects.toBe(64);
  kept[0]();
  chain.mine();
  await page.addAccount(address).loadUnspents();
  await page.addActionAndSendIfCan(comment("hello"), null, address);
  expect(sent()).toHaveLength(1);
});

test.each<[string, () => unknown]>([
  ["is offline", disconnected],
  ["never responds", hang],
])("a rejection is reported within seconds, though the other node %s", async (_how, answer) => {
  const page = openPage();
  await page.addAccount(address).loadUnspents();
  second.answer = answer;
  disturb[SEND] = [rejectWith(64)];
  const refused = expect(page.addActionAndSendIfCan(comment("hello"), null, address)).rejects.toBe(64);
  await minutes(0.1);
  await refused;
  disturb[SEND] = [rejectWith(7)]; // the account does not follow that address
  const unfollowed = page.addActionAndSendIfCan(follow(Unsubscribe), null, address);
  await minutes(0.1);
  expect(await unfollowed).toHaveProperty("completed", true);
});

test("actions stored by an earlier version are followed to their end", async () => {
  const page = openPage();
  const lost = await page.addActionAndSendIfCan(profile("Anna"), null, address);
  const known = await page.addActionAndSendIfCan(comment("hello"), null, address);
  page.destroy();
  chain.drop(lost.transaction!);
  const stored = JSON.parse(storage.get("actions_v0")!);
  for (const action of stored[address].actions.value) delete action.hex;
  stored[address].actions.value[0].rejected = "actions_rejectedFromNodes";
  storage.set("actions_v0", JSON.stringify(stored));
  const next = openPage();
  await minutes(30);
  chain.mine();
  await minutes(3);
  expect(sent()).toHaveLength(2);
  for (const { id } of [lost, known]) expect(next.getActionById(id)).toMatchObject({ completed: true });
});
