/** Signed transactions are mined once and in order, though a node withholds or drops them or is slow. */
import { beforeEach, expect, test, vi } from "vitest";
import { Subscribe, Unsubscribe, type Comment, type ChainRecord } from "#entities/platform/records/index";
import {
  address,
  chain,
  comment,
  disconnected,
  fund,
  hang,
  honest,
  minutes,
  nextReplies,
  openPage,
  profile,
  publishUnlessSpent,
  registerAccount,
  rejectWith,
  secondNode,
  storage,
  switchDevice,
  withhold,
} from "./testPages";

const SEND = "sendrawtransactionwithmessage";

/** The account's transactions on the chain, without its registration. */
const sent = () =>
  [...chain.transactions.values()].filter(({ record, author }) => record && author === address).slice(1);
/** The names in the profiles that were sent. */
const sentNames = () => sent().map(({ record }) => record!.data.n);

const editedComment = (text: string): Comment => Object.assign(comment(text), { id: "b".repeat(64) });

function follow(Kind: typeof Subscribe | typeof Unsubscribe): ChainRecord {
  const record = new Kind();
  record.address.set("PR7srzZt4EfcNb3s27grgmiG8aB9vYNV82");
  return record;
}

beforeEach(() => {
  registerAccount();
  fund(1, 1, 1, 1);
  secondNode.reply = honest;
});

test.each([0, 3])(
  "a comment is mined though one node withholds it and reports %i confirmations",
  async (confirmations) => {
    const page = openPage();
    const txid = () => page.addAccount(address).actions.value[0].txid!;
    nextReplies[SEND] = Array(999).fill(txid); // as if the node had accepted it
    nextReplies.getrawtransaction = Array(999).fill(() => ({ txid: txid(), confirmations, vin: [], vout: [] }));
    secondNode.reply = disconnected;
    await page.addActionAndSendIfCan(comment("hello"), null, address);
    expect(sent()).toHaveLength(0);
    secondNode.reply = honest;
    await minutes(2);
    expect(sent()).toHaveLength(1);
  },
);

test.each<[string, typeof secondNode.reply]>([
  ["never responds", disconnected],
  [
    "is far behind",
    (method, call) => {
      if (method === "getmissedinfo") return [{ time: 0 }];
      return method === "getrawtransaction" ? rejectWith(-5)() : call();
    },
  ],
])("a comment is completed though one node %s", async (_how, reply) => {
  secondNode.reply = reply;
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
  nextReplies[SEND] = Array(99).fill(slowly);
  secondNode.reply = (method, call) => {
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
  ["an edit", editedComment("old"), editedComment("new")],
  ["a follow", follow(Subscribe), follow(Unsubscribe)],
])("%s that is mined late doesn't undo a newer one, even after a reload", async (_kind, older, newer) => {
  const withheld: (() => unknown)[] = [];
  const withholdAndHang = withhold(withheld, hang);
  nextReplies[SEND] = Array(9).fill(withholdAndHang);
  secondNode.reply = (method, call) => (method === SEND ? withholdAndHang(call) : call());
  const closedPage = openPage();
  closedPage.addAccount(address);
  void closedPage.addActionAndSendIfCan(older, null, address);
  await minutes(0.03);
  closedPage.destroy();
  openPage().addAccount(address);
  await minutes(0.03);
  const page = openPage();
  await minutes(0.03);

  nextReplies[SEND] = [];
  secondNode.reply = honest;
  await page.addActionAndSendIfCan(newer, null, address);
  expect(withheld).toHaveLength(6); // each of the three pages has sent it to both nodes
  for (const publish of withheld) expect(publish).toThrow("missing or spent");
  await minutes(5);
  chain.mine();
  openPage();
  await minutes(30);
  expect(sent().map(({ record }) => record!.data)).toEqual([newer.export()]);
});

test("an edit that is still being broadcast is superseded by a newer one", async () => {
  const page = openPage();
  const acceptLate = async (call: () => unknown) => {
    await new Promise((resolve) => setTimeout(resolve, 20_000));
    return call();
  };
  nextReplies[SEND] = [acceptLate];
  secondNode.reply = (method, call) => (method === SEND ? acceptLate(call) : call());
  await page.addAccount(address).isRegistered();
  void page.addActionAndSendIfCan(profile("Anna"), null, address).catch(() => {});
  await minutes(0.1);
  secondNode.reply = honest;
  await page.addActionAndSendIfCan(profile("Berta"), null, address);
  await minutes(30);
  expect(sentNames()).toEqual(["Berta"]);
});

test("a tab that broadcasts an older edit learns of the newer one", async () => {
  const [page, otherTab] = [openPage(), openPage()];
  await page.addAccount(address).isRegistered();
  const { id } = await page.addActionAndSendIfCan(profile("Anna"), null, address);
  otherTab.readOtherTabs();
  const older = otherTab.getActionById(id)!;
  page.addAction(address, profile("Berta"));
  await minutes(0.01);
  // the other tab stores its copy of the older edit again
  older.markChecked(true);
  older.announce();
  page.readOtherTabs();
  for (const tab of [page, otherTab]) expect(tab.getActionById(id)!.settings.isOutdated).toBe(true);
});

test("an edit is sent though the older one is mined during the broadcast", async () => {
  const page = openPage();
  const account = page.addAccount(address);
  await account.isRegistered();
  secondNode.reply = (method, call) => (method === SEND ? hang() : call());
  await page.addActionAndSendIfCan(profile("Anna"), null, address);
  nextReplies[SEND] = [hang];
  void page.addActionAndSendIfCan(profile("Berta"), null, address);
  await minutes(0.05);
  chain.mine();
  void account.loadUnspents();
  await minutes(10);
  expect(sentNames()).toEqual(["Anna", "Berta"]);
});

test("an edit that one node keeps while the other is offline doesn't undo a newer one, even after a reload", async () => {
  const closedPage = openPage();
  const withheld: (() => unknown)[] = [];
  nextReplies[SEND] = [withhold(withheld, () => closedPage.addAccount(address).actions.value[0].txid)];
  secondNode.reply = disconnected;
  await closedPage.addActionAndSendIfCan(profile("Anna"), null, address);
  closedPage.destroy();
  await openPage().addActionAndSendIfCan(profile("Berta"), null, address);
  expect(withheld[0]).toThrow("missing or spent");
  expect(sentNames()).toEqual(["Berta"]);
});

test.each([
  ["is mined already", true],
  ["is still to be mined", false],
])(
  "a profile signed without a connection doesn't undo another device's newer one, which %s",
  async (_when, isMined) => {
    const phone = openPage();
    nextReplies[SEND] = Array(99).fill(disconnected);
    secondNode.reply = disconnected;
    await phone.addActionAndSendIfCan(profile("Phone"), null, address);
    expect(phone.addAccount(address).actions.value[0].hex).toBeTruthy(); // signed
    phone.destroy();

    const returnToPhone = switchDevice();
    delete nextReplies[SEND];
    secondNode.reply = honest;
    await minutes(5);
    const laptop = openPage();
    await laptop.addActionAndSendIfCan(profile("Laptop"), null, address);
    if (isMined) chain.mine();
    laptop.destroy();

    returnToPhone();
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

  const returnToDevice = switchDevice();
  const otherDevice = openPage();
  for (const round of [1, 2, 3]) {
    for (const text of ["one", "two", "three", "four"])
      await otherDevice.addActionAndSendIfCan(comment(`${text} ${round}`), null, address);
    await minutes(60);
    for (let i = 0; i < 12; i++) chain.mine(); // so that the change can be spent
    await otherDevice.addAccount(address).loadUnspents();
  }
  otherDevice.destroy();

  returnToDevice();
  secondNode.reply = disconnected;
  if (areMany) {
    // each look at the clock takes two seconds, so that the time limit ends the search early
    let now = 0;
    vi.spyOn(performance, "now").mockImplementation(() => (now += 2000));
  }
  await page.addAccount(address).loadUnspents();
  void page.addActionAndSendIfCan(comment("five"), null, address);
  await minutes(1);
  expect(sent()).toHaveLength(3 * 4 + 1);
  expect(Logger.error).not.toHaveBeenCalled();
});

test("a rejection is reported once, not again after a reload", async () => {
  nextReplies[SEND] = [rejectWith(26)];
  delete secondNode.reply;
  const closedPage = openPage();
  await expect(closedPage.addActionAndSendIfCan(comment("hello"), null, address)).rejects.toBe(26);
  closedPage.destroy();

  const page = openPage();
  const onStatus = vi.fn();
  page.on("actionFiltered", ({ action }) => onStatus(action.rejected));
  await openPage().addActionAndSendIfCan(comment("from another tab"), null, address);
  page.readOtherTabs();
  expect(onStatus).toHaveBeenCalled();
  expect(onStatus).not.toHaveBeenCalledWith(26);
});

test("a comment that a node refuses but keeps is not mined twice", async () => {
  delete secondNode.reply;
  const page = openPage();
  for (const text of ["one", "two", "three"]) {
    const withheld: (() => unknown)[] = [];
    nextReplies[SEND] = [withhold(withheld, rejectWith(-25))];
    await page.addActionAndSendIfCan(comment(text), null, address);
    publishUnlessSpent(withheld[0]);
    chain.mine();
    await page.addAccount(address).loadUnspents();
  }
  expect(sent()).toHaveLength(3);
});

test("a refused comment that is mined after all is not duplicated when it is written again", async () => {
  const page = openPage();
  const withheld: (() => unknown)[] = [];
  nextReplies[SEND] = [withhold(withheld, rejectWith(64))];
  secondNode.reply = disconnected;
  await expect(page.addActionAndSendIfCan(comment("hello"), null, address)).rejects.toBe(64);
  withheld[0]();
  chain.mine();
  await page.addAccount(address).loadUnspents();
  await page.addActionAndSendIfCan(comment("hello"), null, address);
  expect(sent()).toHaveLength(1);
});

test.each<[string, () => unknown]>([
  ["is offline", disconnected],
  ["never responds", hang],
])("a rejection is reported within seconds, though the other node %s", async (_how, reply) => {
  const page = openPage();
  await page.addAccount(address).loadUnspents();
  secondNode.reply = reply;
  nextReplies[SEND] = [rejectWith(64)];
  const rejected = expect(page.addActionAndSendIfCan(comment("hello"), null, address)).rejects.toBe(64);
  await minutes(0.1);
  await rejected;

  // unfollowing counts as completed if the account does not follow that address
  nextReplies[SEND] = [rejectWith(7)];
  const unfollowing = page.addActionAndSendIfCan(follow(Unsubscribe), null, address);
  await minutes(0.1);
  expect(await unfollowing).toHaveProperty("completed", true);
});

test("actions stored by an earlier version, without the signed transaction, are completed", async () => {
  const closedPage = openPage();
  const lost = await closedPage.addActionAndSendIfCan(profile("Anna"), null, address);
  const known = await closedPage.addActionAndSendIfCan(comment("hello"), null, address);
  closedPage.destroy();
  chain.drop(lost.transaction!);
  const stored = JSON.parse(storage.get("actions_v0")!);
  for (const action of stored[address].actions.value) delete action.hex;
  stored[address].actions.value[0].rejected = "actions_rejectedFromNodes";
  storage.set("actions_v0", JSON.stringify(stored));

  const page = openPage();
  await minutes(30);
  chain.mine();
  await minutes(3);
  expect(sent()).toHaveLength(2);
  for (const { id } of [lost, known]) expect(page.getActionById(id)).toMatchObject({ completed: true });
});
