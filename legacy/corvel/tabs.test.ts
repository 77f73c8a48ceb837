/**
 * Random runs: two tabs change all kinds of stored data, while the storage is sometimes full, tabs are closed and accounts change.
 * At the end, nothing is lost.
 *
 * `SEEDS=100 STEPS=1000 npx vitest run --project logic legacy/corvel/tabs` searches for errors; `FIRST=17 SEEDS=1` repeats one run.
 */
import { AsyncLocalStorage } from "node:async_hooks";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { accountFromKey } from "../../devnet/accounts";
import { syncStorage } from "#entities/platform/syncStorage";
import { randomFrom } from "#shared/lib/testRandom";
import { hSDK } from "../sdk/index";
import type { Host } from "./host";
import { Firebase } from "./notifications/pushTokens";
import { Platform } from "./platform";
import type { Sdk } from "./sdk/index";
import { alice, boris, openHost } from "./testHost";

const FIRST_SEED = Number(process.env.FIRST ?? 1);
const SEEDS = Number(process.env.SEEDS ?? 3);
const STEPS = Number(process.env.STEPS ?? 250);

/** A fake browser tab. After closing, it can't write to the storage. */
interface Tab {
  isOpen: boolean;
  app: Host;
  sdk: Sdk;
  pushes: Firebase;
}
interface Expectation {
  account: string;
  isStored(tab: Tab): unknown;
}

const running = new AsyncLocalStorage<Tab>();
let host: Awaited<ReturnType<typeof openHost>>;
let users: Host["user"][];
let posts: string[];
/** Simulates a full storage: no entry can grow. */
let isFull = false;
let failedWrites = 0;
/** Checks for all data that must be stored at the end. A later change of the same data replaces its check. */
let expectations: Map<string, Expectation>;
let random: ReturnType<typeof randomFrom>;
const happens = (percent: number) => random(100) < percent;
const pick = <T>(list: T[]): T => list[random(list.length)];
const pause = (ms = 0) => new Promise((done) => setTimeout(done, ms));

beforeEach(async () => {
  for (const kind of ["warn", "error"] as const) vi.spyOn(console, kind).mockImplementation(() => {});
  host = await openHost();
  host.controls.createAccount({ secret: boris.privateKey, name: "Boris", image: "https://pictures.example/1.png" });
  posts = ["a", "b", "c"].map((c) => host.controls.publish(boris.address, "share", { c, t: ["x"], l: "en" }));
  host.controls.mine();
  await host.app.platform.sdk.node.get.timepr();
  users = [alice, boris, null].map((account) => {
    host.signIn(account);
    return host.app.user;
  });
  Object.defineProperty(host.app, "user", { get: () => running.getStore()?.app.user ?? users[0] });
  const { setItem, removeItem } = localStorage;
  Object.assign(localStorage, {
    setItem(key: string, value: string) {
      if (running.getStore()?.isOpen === false) return;
      if (isFull && value.length > (host.stored.get(key)?.length ?? 0)) {
        failedWrites++;
        throw new Error("full");
      }
      setItem(key, value);
      const event = { key, oldValue: "old", newValue: value } as StorageEvent;
      setTimeout(() => syncStorage.eventListeners[key]?.change?.(event)); // notifies the other tab
    },
    removeItem(key: string) {
      if (running.getStore()?.isOpen !== false) removeItem(key);
    },
  });
});
afterEach(async () => {
  await host.end();
  vi.restoreAllMocks();
});

async function openTab(user: Host["user"]): Promise<Tab> {
  const app = { ...host.app, user: { ...user } } as Host;
  const tab = { isOpen: true, app } as Tab;
  await running.run(tab, async () => {
    app.hsdk = new hSDK({ api: app.api, app });
    app.platform = new Platform(app);
    app.platform.currentBlock = host.app.platform.currentBlock;
    tab.sdk = app.platform.sdk;
    tab.pushes = new Firebase(app.platform);
    await start(tab);
  });
  return tab;
}

/** Loads the same modules as the start of a page. */
async function start({ sdk, app, pushes }: Tab): Promise<void> {
  await sdk.localshares.init();
  pushes.storage.load();
  if (!app.user.address.value) return;
  sdk.usersettings.init();
  sdk.articles.init();
  sdk.categories.load();
  await pause();
  sdk.activity.load();
  sdk.memtags.load();
  await new Promise<void>((done) => sdk.recommendations.init(() => done()));
  sdk.node.shares.parameters.load();
  sdk.sharesObserver.init();
  sdk.exchanges.load();
  await new Promise<void>((done) => sdk.notifications.initcl(() => done()));
  sdk.payments.prepare();
  await new Promise<void>((done) => sdk.addresses.init(() => done()));
  await new Promise<void>((done) => sdk.pool.init(() => done()));
}

let count = 0;
const uniqueName = (kind: string) => `${kind}${++count}`;
const paragraph = (text: string) => ({ type: "paragraph", id: text, data: { text } });
const textsOf = (draft: any): string[] => draft.content.blocks.map(({ id }: { id: string }) => id);

/** The version of a draft in an open editor, which other tabs may have changed since. */
const editors = new WeakMap<object, any>();

type Expect = (name: string, isStored: (tab: Tab) => unknown) => void;
/** Changes of an account's data. Each calls `expectStored` with a check for the end, or `forget` to remove an earlier one. */
const accountSteps: Record<string, (tab: Tab, expectStored: Expect, forget: (name: string) => void) => unknown> = {
  "save a payment": ({ sdk: { payments } }, expectStored) => {
    const hash = uniqueName("payment");
    payments.save({ txid: hash }, hash);
    expectStored(hash, (tab) => tab.sdk.payments.load(hash).txid);
  },
  "add a draft": ({ sdk: { articles } }, expectStored) => {
    const text = uniqueName("text");
    articles.storage.push({ ...articles.empty(null, 2), content: { blocks: [paragraph(text)] } });
    articles.save();
    expectStored(text, (tab) => tab.sdk.articles.storage.some((draft) => textsOf(draft).includes(text)));
  },
  "extend a draft": ({ sdk: { articles } }, expectStored) => {
    const draft: any = pick(articles.storage);
    if (!draft) return;
    const text = uniqueName("text");
    draft.content = { blocks: [...draft.content.blocks, paragraph(text)] };
    editors.set(draft, structuredClone(draft.content));
    articles.save();
    expectStored(text, (tab) => tab.sdk.articles.storage.some((other) => textsOf(other).includes(text)));
  },
  "save a draft from an editor that shows an old version": ({ sdk: { articles } }, expectStored) => {
    const draft: any = pick(articles.storage);
    if (!draft) return;
    const shown = (editors.get(draft) ?? draft.content).blocks;
    const text = uniqueName("text");
    draft.content = { blocks: [...shown, paragraph(text)] };
    editors.set(draft, structuredClone(draft.content));
    articles.save();
    expectStored(text, (tab) => tab.sdk.articles.storage.some((other) => textsOf(other).includes(text)));
  },
  "delete a draft": ({ sdk: { articles } }, _expectStored, forget) => {
    const draft = pick(articles.storage);
    if (!draft) return;
    articles.deletebyid(draft.id);
    textsOf(draft).forEach(forget);
  },
  search: ({ sdk: { activity }, app }, expectStored) => {
    const mark = `of ${app.user.address.value!.toLowerCase()}`;
    const text = uniqueName(mark);
    activity.addsearch(text);
    expectStored(text, (tab) => {
      const found = tab.sdk.activity.latest.search?.map(({ index }) => index);
      return found?.includes(text) && found.every((other) => other.startsWith(mark));
    });
  },
  "like a tag": ({ sdk: { memtags } }, expectStored) => {
    const tag = uniqueName("tag");
    memtags.add([tag]);
    memtags.save();
    expectStored(tag, (tab) => tab.sdk.memtags.storage.tags[tag]?.c === 1);
  },
  "watch a video": ({ sdk: { videos } }, expectStored) => {
    const [video, time] = [`video${random(20)}`, random(1000)];
    videos.historyset(video, { time });
    expectStored(video, (tab) => tab.sdk.videos.historyget(video).time === time);
  },
  "complete a recommendation task": ({ sdk: { recommendations } }, expectStored) => {
    const id = uniqueName("task");
    recommendations.add({ id, type: "tags", created: 1, status: "completed" });
    expectStored(id, (tab) => tab.sdk.recommendations.getcompleted("tags").some((task) => task.id === id));
  },
  "receive a notification": ({ sdk: { notifications } }, expectStored) => {
    const txid = uniqueName("notification");
    notifications.addFromWs({ txid, msg: "event", time: count });
    expectStored(txid, (tab) => tab.sdk.notifications.find(txid));
  },
  "read a notification": ({ sdk: { notifications } }, expectStored) => {
    const notification = pick(notifications.storage.notifications ?? []);
    if (!notification) return;
    notifications.seen([notification.txid!]);
    expectStored(`${notification.txid} is read`, (tab) => tab.sdk.notifications.find(notification.txid!)?.seen);
  },
  "receive a block": ({ sdk: { notifications } }) => notifications.wsBlock(count),
  "add a deal": ({ sdk: { exchanges }, app }, expectStored) => {
    const address = uniqueName("deal");
    ((exchanges.storage.btc ??= {})[app.user.address.value!] ??= {})[address] = { address };
    exchanges.save();
    expectStored(address, (tab) => tab.sdk.exchanges.find(address));
  },
  "remove a deal": ({ sdk: { exchanges } }, expectStored) => {
    const address = pick(exchanges.get())?.info.address;
    if (!address) return;
    exchanges.remove("btc", address);
    expectStored(address, (tab) => !tab.sdk.exchanges.find(address));
  },
  "read a feed": ({ sdk: { sharesObserver }, app }, expectStored) => {
    const [feed, me] = [uniqueName("feed"), app.user.address.value!];
    sharesObserver.view(feed, 2, 1);
    expectStored(feed, (tab) => tab.sdk.sharesObserver.storage.viewed[me]?.[feed]);
  },
  "add a wallet address": async ({ sdk: { addresses } }, expectStored) => {
    const address = addresses.addWalletAddress();
    addresses.save();
    expectStored(address, (tab) => tab.sdk.addresses.storage.addresses.includes(address));
  },
  "add a member to the pack": async ({ sdk: { pool }, app }, expectStored) => {
    const member = accountFromKey((1000 + ++count).toString(16).padStart(64, "1"));
    const me = app.user.address.value!;
    const [pack, id] = pool.getPack(me) ?? [];
    if (!pack) return;
    const open = await new Promise<any>((done) => pool.expand(pack, done));
    if (!open || !(await new Promise<any>((done) => pool.add(open, member.privateKey, done)))) return;
    const grown = await new Promise<any>((done) => pool.export(open, done));
    if (!pool.current) return;
    pool.current.packs[id!] = grown;
    pool.save();
    await pause();
    expectStored(member.address, async (tab) => {
      const [found] = tab.sdk.pool.getPack(me)!;
      const key = await new Promise((done) => tab.sdk.pool.dumpKey(found, member.address, done));
      return key === member.privateKey;
    });
  },
  "remove a member from the pack": async ({ sdk: { pool }, app }, expectStored) => {
    const me = app.user.address.value!;
    const [pack] = pool.getPack(me) ?? [];
    const member = pick(pack?.addresses.filter((address) => address !== me) ?? []);
    if (!member || !pack) return;
    pool.remove(pack, member);
    pool.save();
    await pause();
    expectStored(member, (tab) => !tab.sdk.pool.getPack(me)![0].addresses.includes(member));
  },
  "like an author whose profile loads slowly": ({ sdk: { activity } }) => {
    host.controls.delay("getuserprofile", random(20));
    activity.adduser("like", boris.address, 1);
  },
};

function loadNodes({ sdk }: Tab): string[] {
  const { sys } = sdk.node;
  sys.load();
  return sys.userlist.map(({ host: name }) => name);
}

/** Changes of data that all accounts of the device share. */
const deviceSteps: typeof accountSteps = {
  "save or delete a post": async ({ sdk: { localshares }, app }, expectStored) => {
    const id = pick(posts);
    if (localshares.status(id) === "saved") {
      await localshares.deleteShare(id);
      return expectStored(id, (tab) => tab.sdk.localshares.status(id) !== "saved");
    }
    await Promise.all([app.hsdk.share.load(id), app.hsdk.userInfo.load(boris.address)]);
    await localshares.saveShare(app.hsdk.share.get(id));
    expectStored(id, (tab) => tab.sdk.localshares.status(id) === "saved");
  },
  "remove a node": ({ sdk: { node } }, expectStored) => {
    const name = pick(node.sys.userlist)?.host;
    if (!name) return;
    node.sys.revokelocally({ host: name }, (error) => {
      if (!error) expectStored(name, (tab) => !loadNodes(tab).includes(name));
    });
  },
  "remove a tag from the feeds": ({ sdk: { categories } }, expectStored) => {
    const tag = pick(categories.getaddedtags());
    if (!tag) return;
    categories.tag(tag);
    expectStored(tag, (tab) => !tab.sdk.categories.getaddedtags().includes(tag));
  },
  "add a node": ({ sdk: { node } }, expectStored) => {
    const name = uniqueName("node");
    node.sys.createlocally({ host: name }, (error) => {
      if (!error) expectStored(name, (tab) => loadNodes(tab).includes(name));
    });
  },
  "add a tag to the feeds": ({ sdk: { categories } }, expectStored) => {
    const tag = uniqueName("category");
    categories.tag(tag);
    expectStored(tag, (tab) => tab.sdk.categories.getaddedtags().includes(tag));
  },
  "start a registration": ({ sdk: { registrations } }, expectStored) => {
    const address = uniqueName("newcomer");
    registrations.add(address, 3);
    expectStored(address, (tab) => tab.sdk.registrations.value(address) === 3);
  },
  "change a setting": ({ sdk: { usersettings } }, expectStored) => {
    isFull = false; // a setting that can't be stored is written with the next one, so this check needs free space
    const name = pick(["sound", "win", "comments", "answers", "followers", "preview"]);
    const value = !usersettings.meta[name].value;
    usersettings.compose().o[name].set(value);
    expectStored(name, (tab) => tab.sdk.usersettings.meta[name].value === value);
  },
  "save all settings": ({ sdk: { usersettings } }) => usersettings.save(),
  "choose a period": ({ sdk: { node } }, expectStored) => {
    const period = pick(["1440", "4320", "10080"]);
    node.shares.parameters.get().period.set(period);
    expectStored("period", (tab) => tab.sdk.node.shares.parameters.stor.period === period);
  },
  "register a push token": ({ pushes }, expectStored) => {
    const token = uniqueName("token");
    pushes.storage.set({ id: "proxy" } as any, "address", token);
    expectStored(token, (tab) => tab.pushes.storage.get({ id: "proxy" } as any, "address", token));
  },
};

/** Carries out a random step. Data that could not be stored since the storage was full is not expected later. */
async function changeData(tab: Tab): Promise<void> {
  const me = tab.app.user.address.value ?? "";
  isFull = happens(15);
  failedWrites = 0;
  const expectFor =
    (account: string): Expect =>
    (name, isStored) => {
      if (failedWrites) expectations.delete(`${account} ${name}`);
      else expectations.set(`${account} ${name}`, { account, isStored });
    };
  const steps = me && happens(70) ? accountSteps : deviceSteps;
  const name = pick(Object.keys(steps));
  const account = steps === accountSteps ? me : "";
  await running
    .run(tab, async () =>
      steps[name](tab, expectFor(account), (deleted) => expectations.delete(`${account} ${deleted}`)),
    )
    .catch((error: unknown) => {
      if (!failedWrites) throw error;
    });
  // notifications are removed if other data needs the space
  if (failedWrites)
    for (const known of expectations.keys()) if (known.includes(" notification")) expectations.delete(known);
  isFull = false;
}

async function changeAccount(tab: Tab): Promise<void> {
  await running.run(tab, async () => {
    tab.app.platform.clear();
    tab.app.user = { ...pick(users) };
    await start(tab);
  });
}

test.each(Array.from({ length: SEEDS }, (_, n) => FIRST_SEED + n))(
  "random changes in two tabs are all stored (seed %i)",
  async (seed) => {
    random = randomFrom(seed);
    expectations = new Map();
    count = 0;
    const tabs = [await openTab(users[0]), await openTab(users[0])];
    for (let n = 0; n < STEPS; n++) {
      const index = random(2);
      const chance = random(100);
      if (chance < 3) {
        tabs[index].isOpen = false;
        tabs[index] = await openTab(tabs[index].app.user);
      } else if (chance < 6) await changeAccount(tabs[index]);
      else await changeData(tabs[index]);
      if (happens(10)) await pause(random(5));
    }
    for (const tab of tabs) tab.isOpen = false;
    const lost: string[] = [];
    for (const user of users) {
      const tab = await openTab(user);
      const account = user.address.value ?? "";
      await running.run(tab, async () => {
        for (const [name, one] of expectations)
          if ((one.account || alice.address) === account && !(await one.isStored(tab))) lost.push(name);
      });
      tab.isOpen = false;
    }
    expect(lost).toEqual([]);
    expect(expectations.size).toBeGreaterThan(STEPS / 3);
  },
);
