/** All stages of a record, against a chain that checks payload, signatures and amounts like a node. */
import { describe, expect, test, vi } from "vitest";
import { bitcoin } from "#entities/platform/chain/index";
import { sendProfile } from "#entities/platform/profileEdit";
import { UpvoteShare, type ChainRecord } from "#entities/platform/records/index";
import type { Action } from "./action";
import type { Actions } from "./queue";
import {
  acceptAndReply,
  address,
  calls,
  chain,
  comment,
  disconnected,
  fund,
  hang,
  loseReply,
  minutes,
  nextReplies,
  openPage,
  profile,
  registerAccount,
  rejectWith,
  storage,
} from "./testPages";
import type { UnspentOutput } from "./unspents";

const SEND = "sendrawtransactionwithmessage";

/** Publishes a profile through the queue, as the messenger does for a new account. */
async function register(queue: Actions, record = profile("Alice")): Promise<Action> {
  await queue.addAccount(address).loadUnspents();
  const action = await queue.addActionAndSendIfCan(record, null, address);
  await action.processingWithIteractions(true);
  return action;
}

/** Opens a page for an account that has a profile, and these coins. */
async function openRegisteredPage(...coins: number[]): Promise<Actions> {
  registerAccount();
  fund(...coins);
  const queue = openPage();
  queue.addAccount(address);
  return queue;
}

/** How many records the account has on the chain. A profile from `registerAccount` is one of them. */
const countRecords = () =>
  [...chain.transactions.values()].filter(({ record, author }) => record && author === address).length;

test("a profile passes all stages: queued, sent, mined, completed", async () => {
  fund(0.2, 0.2);
  const queue = openPage();
  const events: string[] = [];
  queue.on("actionFiltered", ({ status }) => events.push(status));
  const account = queue.addAccount(address);

  const action = await register(queue);
  expect(chain.transactions.get(action.transaction!)?.record?.data).toMatchObject({ n: "Alice" });
  expect(account.getStatus()).toBe("in_progress_transaction");

  chain.mine();
  await minutes(2);
  expect(action.completed).toBe(true);
  expect(account.getStatus()).toBe("registered");
  expect(events).toEqual(["relay", "completed"]); // "relay" covers the time until the transaction is mined
  expect(account.actualBalance().total).toBeCloseTo(0.4 - 1e-8, 8);
  expect(countRecords()).toBe(1);
});

describe("nothing is sent twice when the page is closed", () => {
  test.each([
    ["before the node has replied", acceptAndReply(hang)],
    ["before the node has received it", hang],
  ])("%s", async (_when, reply) => {
    fund(0.2, 0.2);
    nextReplies[SEND] = [reply];
    const closedPage = openPage();
    void register(closedPage);
    await minutes(0.002);
    closedPage.destroy();

    // the next page starts the registration again
    const registration = openPage().addActionAndSendIfCan(profile("Alice"), null, address);
    await minutes(1);
    chain.mine();
    await minutes(5);
    chain.mine();
    await minutes(3);
    expect(await registration).toMatchObject({ completed: true });
    expect(countRecords()).toBe(1);
  });

  test("after it was sent", async () => {
    fund(0.2, 0.2);
    const closedPage = openPage();
    const { id } = await register(closedPage);
    closedPage.destroy();
    const page = openPage();
    chain.mine();
    await minutes(2);
    expect(page.getActionById(id)?.completed).toBe(true);
    expect(countRecords()).toBe(1);
  });
});

test("two tabs share the queue and send each action once", async () => {
  const [first, second] = [await openRegisteredPage(0.2, 0.2, 0.2), openPage()];
  await first.addAccount(address).isRegistered();
  first.addAction(address, comment("from the first"));
  second.addAction(address, comment("from the second"));
  await minutes(3);
  expect(countRecords() - 1).toBe(2);
  const actionIds = (queue: Actions) => queue.addAccount(address).actions.value.map(({ id }) => id);
  expect(actionIds(first).toSorted()).toEqual(actionIds(second).toSorted());
});

test("comments sent at the same moment spend different outputs", async () => {
  const queue = await openRegisteredPage(...Array(12).fill(0.1));
  const texts = ["one", "two", "three", "four", "five", "six"];
  await Promise.all(texts.map((text) => queue.addActionAndSendIfCan(comment(text), 2, address)));
  expect(calls.filter((method) => method === SEND)).toHaveLength(texts.length); // a refusal would cause a second attempt
  expect(countRecords() - 1).toBe(texts.length);
});

/** A rating of a new post. A node has returned a wrong address for the author, which the chain would refuse. */
function ratingOfPost(): UpvoteShare {
  const author = bitcoin.ECPair.makeRandom();
  const authorAddress = bitcoin.payments.p2pkh({ pubkey: author.publicKey }).address!;
  chain.keys.set(authorAddress, author);
  chain.publish(authorAddress, { kind: "share", data: { m: "post" } });
  const post = chain.mine().transactions.find(({ record }) => record?.kind === "share")!;
  const rating = new UpvoteShare();
  rating.share.set(post.txid);
  rating.address.set("Pliar");
  rating.value.set(5);
  return rating;
}

test("comments and ratings are sent right after signing in", async () => {
  const queue = await openRegisteredPage(0.2, 0.2);
  const commenting = await queue.addActionAndSendIfCan(comment("hello"), 2, address);
  expect(commenting.transaction).toBeTruthy();

  const rating = ratingOfPost();
  const ratingPost = await queue.addActionAndSendIfCan(rating, null, address);
  chain.mine();
  expect(chain.social.ratings(rating.share.v)).toMatchObject([{ value: 5 }]);
  await minutes(2);
  for (const action of [commenting, ratingPost]) expect(action.completed).toBe(true);
});

test("a rating is sent even if another tab updates it while its author is looked up", async () => {
  const queue = await openRegisteredPage(0.2, 0.2);
  const rating = ratingOfPost();
  const otherTab = openPage();
  const updateInOtherTab = vi.fn((call: () => unknown) => {
    otherTab.readOtherTabs();
    const [copy] = otherTab.addAccount(address).actions.value;
    copy.postpone();
    copy.announce();
    queue.readOtherTabs();
    return call();
  });
  nextReplies.proof = [updateInOtherTab];
  await queue.addActionAndSendIfCan(rating, null, address);
  expect(updateInOtherTab).toHaveBeenCalled();
  chain.mine();
  expect(chain.social.ratings(rating.share.v)).toMatchObject([{ value: 5 }]);
});

describe("when a node refuses an action or doesn't respond", () => {
  const submit = async (queue: Actions) => queue.addActionAndSendIfCan(comment("hello"), 2, address);

  test("a name that is taken is reported with code 18, and the next name is sent", async () => {
    chain.publish("Pother", { kind: "userInfo", data: profile("Alice").export() });
    fund(0.2, 0.2);
    const queue = openPage();
    const action = await queue.addActionAndSendIfCan(profile("Alice"), null, address);
    await action.processingWithIteractions(true);
    expect(action.rejected).toBe(18);
    expect(await register(queue, profile("Bob"))).toMatchObject({ rejected: null });
  });

  test.each([
    ["a limit", 2],
    ["a second rating", 4],
    ["another reason", 26],
  ])("%s (code %i) ends the action", async (_name, code) => {
    const queue = await openRegisteredPage(0.2);
    nextReplies[SEND] = [rejectWith(code)];
    await expect(submit(queue)).rejects.toBe(code);
    await minutes(5);
    expect(calls.filter((method) => method === SEND)).toHaveLength(1);
  });

  test("a transaction whose inputs a node calls spent is signed again, but only once", async () => {
    const queue = await openRegisteredPage(0.2, 0.2);
    nextReplies[SEND] = [rejectWith(-25)];
    expect((await submit(queue)).transaction).toBeTruthy();
    nextReplies[SEND] = [rejectWith(-26), rejectWith(-26)];
    await expect(submit(queue)).rejects.toBe(-26);
  });

  test("a refusal with code 261 is retried after two minutes", async () => {
    const queue = await openRegisteredPage(0.2);
    nextReplies[SEND] = [rejectWith(261), rejectWith(261)];
    const action = await submit(queue);
    expect(action).toMatchObject({ rejected: 261, transaction: null });
    await minutes(1.9);
    expect(action.transaction).toBeNull();
    await minutes(0.2);
    expect(action.transaction).toBeTruthy();
  });

  test("a postponed action is not sent after it was cancelled or superseded", async () => {
    const queue = await openRegisteredPage(0.1, 0.1, 0.1);
    nextReplies[SEND] = Array(6).fill(rejectWith(261));
    const cancelled = await submit(queue);
    const older = await queue.addActionAndSendIfCan(profile("Alice"), null, address);
    await queue.cancelAction(address, cancelled.id);
    await queue.addActionAndSendIfCan(profile("Alicia"), null, address);
    await minutes(5);
    expect(cancelled.rejected).toBe("actions_rejectedByUser");
    expect(older.rejected).toBe("actions_collision");
    expect(countRecords() - 1).toBe(1);
  });

  test("without a reply, the action counts as sent if the node has the transaction", async () => {
    const queue = await openRegisteredPage(0.2);
    nextReplies[SEND] = [loseReply];
    const submitted = submit(queue);
    await minutes(1);
    expect((await submitted).transaction).toBeTruthy();
    expect(countRecords() - 1).toBe(1);
  });

  test("without a network, an action stays queued and is sent later", async () => {
    const queue = await openRegisteredPage(0.2);
    await queue.addAccount(address).isRegistered();
    await queue.addAccount(address).loadUnspents();
    nextReplies[SEND] = [disconnected];
    nextReplies.getrawtransaction = [disconnected];
    const action = queue.addAction(address, comment("hello"));
    await minutes(1);
    expect(action).toMatchObject({ transaction: null, rejected: null });
    await minutes(3);
    expect(action.transaction).toBeTruthy();
    expect(countRecords() - 1).toBe(1);
  });

  test("a transaction that the nodes drop is broadcast again", async () => {
    const queue = await openRegisteredPage(0.2);
    const { transaction } = await submit(queue);
    chain.drop(transaction!);
    await minutes(2);
    expect(chain.transactions.has(transaction!)).toBe(true);
  });

  test("the profile of a new account waits for its free coins", async () => {
    const queue = openPage();
    const action = await queue.addActionAndSendIfCan(profile("Alice"), null, address);
    await minutes(1);
    expect(action.isPending).toBe(true);
    fund(0.2);
    await minutes(2);
    expect(action.transaction).toBeTruthy();
  });
});

test("a newer rating of the same post supersedes a queued one", () => {
  const queue = openPage();
  const rate = (value: number) => {
    const record = new UpvoteShare();
    record.share.set("post");
    record.value.set(value);
    return queue.addAction(address, record);
  };
  const [older, newer] = [rate(1), rate(5)];
  expect(older.rejected).toBe("actions_collision");
  expect(newer.rejected).toBeNull();
});

test("records of an unknown kind can be shown", () => {
  const record = {
    type: "poll",
    caption: "Birds",
    validation: () => false,
    import: () => {},
    export: () => ({}),
  };
  const description = openPage()
    .addAction(address, record as ChainRecord)
    .get();
  expect(description).toMatchObject({ actor: address, type: "poll", caption: "Birds" });
});

test.each([[[4]], [[1, 1, 1, 1]]])(
  "several profile edits before the next block keep the balance of outputs %j, and the last one wins",
  async (coins) => {
    const queue = await openRegisteredPage(...coins);
    const account = queue.addAccount(address);
    const requestFreeCoins = vi.spyOn(queue.api.get, "proxywithwalletls");
    await account.loadUnspents();
    for (const name of ["Anna", "Berta", "Clara", "Dora", "Emma"]) {
      expect(await sendProfile(queue, address, profile(name))).toHaveProperty("success", true);
      expect(account.shownBalance().total).toBeCloseTo(4, 6);
    }
    for (let i = 0; i < 2; i++) {
      chain.mine();
      await minutes(2);
    }
    expect(chain.social.profiles.get(address)).toMatchObject({ data: { n: "Emma" } });
    expect(requestFreeCoins).not.toHaveBeenCalled();
  },
);

test("a removed account is deleted from storage, though another tab stores it again", async () => {
  const queue = await openRegisteredPage(0.2);
  await queue.addActionAndSendIfCan(comment("a secret thought"), 2, address);
  expect(storage.get("actions_v0")).toContain("a secret thought");
  const otherTab = openPage();
  queue.removeAccount(address);
  otherTab.save();
  queue.save();
  otherTab.removeAccount(address);
  expect(storage.get("actions_v0")).toBe("{}");
});

test("after signing out and in, actions are not lost to a tab with another account", async () => {
  const [queue, otherTab] = [await openRegisteredPage(0.2), openPage()];
  for (const tab of [queue, otherTab]) tab.removeAccount(address);
  const { id } = queue.addAction(address, comment("hello"));
  otherTab.readOtherTabs();
  otherTab.save();
  expect(openPage().getActionById(id)).toBeDefined();
});

describe("outputs", () => {
  const output = (fields: Partial<UnspentOutput>): UnspentOutput => ({
    txid: "t",
    vout: 0,
    address,
    amount: 1,
    scriptPubKey: "",
    ...fields,
  });

  test.each<[string, boolean, Partial<UnspentOutput>]>([
    ["of a record with 10 confirmations", false, { halvtx: true, confirmations: 10 }],
    ["of a record with 11 confirmations", true, { halvtx: true, confirmations: 11 }],
    ["that is not mined", false, { confirmations: 0 }],
    ["that was just mined", true, { confirmations: 1 }],
    ["of a block reward with 99 confirmations", false, { coinbase: true, halvtx: true, confirmations: 99 }],
    ["of a staking reward with 100 confirmations", true, { coinstake: true, confirmations: 100 }],
    ["without a number of confirmations", true, {}],
  ])("whether one %s can be spent: %s", (_kind, canBeSpent, fields) => {
    const account = openPage().addAccount(address);
    account.unspents.value = [output(fields)];
    expect(account.getActualUnspents(true)).toHaveLength(canBeSpent ? 1 : 0);
  });

  test.each([
    [3, 3],
    [0, 1],
    [-2, 1],
    [undefined, 1],
  ])("a block notification with the difference %s adds %s confirmations", (difference, blocks) => {
    const queue = openPage();
    const account = queue.addAccount(address);
    account.unspents.value = [output({ confirmations: 1 })];
    queue.ws.block({ difference });
    expect(account.unspents.value[0].confirmations).toBe(1 + blocks);
  });

  test("an empty list from the node is ignored if the account had several outputs", async () => {
    fund(0.1, 0.1, 0.1);
    const account = openPage().addAccount(address);
    await account.loadUnspents();
    nextReplies.txunspent = [() => []];
    expect(await account.loadUnspents()).toHaveLength(3);
  });
});
