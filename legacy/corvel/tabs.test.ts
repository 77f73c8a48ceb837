import { AsyncLocalStorage } from "node:async_hooks";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { accountFromKey } from "../../devnet/accounts";
import { syncStorage } from "#entities/platform/syncStorage";
import { hSDK } from "../sdk/index";
import type { Host } from "./host";
import { Firebase } from "./notifications/pushTokens";
import { Platform } from "./platform";
import type { Sdk } from "./sdk/index";
import { alice, boris, openHost } from "./testHost";

// to look for faults: SEEDS=100 STEPS=1000 npx vitest run --project logic legacy/corvel/tabs.test.ts
const FIRST = Number(process.env.FIRST ?? 1);
const SEEDS = Number(process.env.SEEDS ?? 3);
const STEPS = Number(process.env.STEPS ?? 250);

/** A page: what it began ends with it. */
interface Tab {
  isOpen: boolean;
  app: Host;
  sdk: Sdk;
  pushes: Firebase;
}
interface Told {
  account: string;
  isKept(tab: Tab): unknown;
}

const running = new AsyncLocalStorage<Tab>();
let host: Awaited<ReturnType<typeof openHost>>;
let users: Host["user"][];
let posts: string[];
/** While it is, nothing that takes more room can be written. */
let isFull = false;
let refusals = 0;
/** What the user was told as kept, by a name for what replaces it. */
let told: Map<string, Told>;
let random: () => number;
const below = (end: number) => Math.floor(random() * end);
const oneOf = <T>(list: T[]): T => list[below(list.length)];
const pause = (ms = 0) => new Promise((done) => setTimeout(done, ms));

function seeded(seed: number) {
  let state = seed * 2_654_435_769;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4_294_967_296;
  };
}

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
        refusals++;
        throw new Error("full");
      }
      setItem(key, value);
      const event = { key, oldValue: "old", newValue: value } as StorageEvent;
      setTimeout(() => syncStorage.eventListeners[key]?.change?.(event)); // to the other tab
    },
    removeItem: (key: string) => running.getStore()?.isOpen === false || removeItem(key),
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

/** As the page starts for whoever is signed in. */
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
const fresh = (kind: string) => `${kind}${++count}`;
const paragraph = (text: string) => ({ type: "paragraph", id: text, data: { text } });
const textsOf = (draft: any): string[] => draft.content.blocks.map(({ id }: { id: string }) => id);

/** What an editor shows of a draft, whatever other tabs have made of it since. */
const editors = new WeakMap<object, any>();

type Keep = (name: string, isKept: (tab: Tab) => unknown) => void;
const ofUser: Record<string, (tab: Tab, keep: Keep, forget: (name: string) => void) => unknown> = {
  "a payment": ({ sdk: { payments } }, keep) => {
    const hash = fresh("payment");
    payments.save({ txid: hash }, hash);
    keep(hash, (tab) => tab.sdk.payments.load(hash).txid);
  },
  "a new draft": ({ sdk: { articles } }, keep) => {
    const text = fresh("text");
    articles.storage.push({ ...articles.empty(null, 2), content: { blocks: [paragraph(text)] } });
    articles.save();
    keep(text, (tab) => tab.sdk.articles.storage.some((draft) => textsOf(draft).includes(text)));
  },
  "a longer draft": ({ sdk: { articles } }, keep) => {
    const draft: any = oneOf(articles.storage);
    if (!draft) return;
    const text = fresh("text");
    draft.content = { blocks: [...draft.content.blocks, paragraph(text)] };
    editors.set(draft, structuredClone(draft.content));
    articles.save();
    keep(text, (tab) => tab.sdk.articles.storage.some((other) => textsOf(other).includes(text)));
  },
  "a draft in an editor that was open for long": ({ sdk: { articles } }, keep) => {
    const draft: any = oneOf(articles.storage);
    if (!draft) return;
    const shown = (editors.get(draft) ?? draft.content).blocks;
    const text = fresh("text");
    draft.content = { blocks: [...shown, paragraph(text)] };
    editors.set(draft, structuredClone(draft.content));
    articles.save();
    keep(text, (tab) => tab.sdk.articles.storage.some((other) => textsOf(other).includes(text)));
  },
  "no more draft": ({ sdk: { articles } }, _keep, forget) => {
    const draft = oneOf(articles.storage);
    if (!draft) return;
    articles.deletebyid(draft.id);
    textsOf(draft).forEach(forget);
  },
  "a search": ({ sdk: { activity }, app }, keep) => {
    const mark = `of ${app.user.address.value!.toLowerCase()}`;
    const text = fresh(mark);
    activity.addsearch(text);
    keep(text, (tab) => {
      const found = tab.sdk.activity.latest.search?.map(({ index }) => index);
      return found?.includes(text) && found.every((other) => other.startsWith(mark));
    });
  },
  "a liked tag": ({ sdk: { memtags } }, keep) => {
    const tag = fresh("tag");
    memtags.add([tag]);
    memtags.save();
    keep(tag, (tab) => tab.sdk.memtags.storage.tags[tag]?.c === 1);
  },
  "a place in a film": ({ sdk: { videos } }, keep) => {
    const [film, time] = [`film${below(20)}`, below(1000)];
    videos.historyset(film, { time });
    keep(film, (tab) => tab.sdk.videos.historyget(film).time === time);
  },
  "a task that is done": ({ sdk: { recommendations } }, keep) => {
    const id = fresh("task");
    recommendations.add({ id, type: "tags", created: 1, status: "completed" });
    keep(id, (tab) => tab.sdk.recommendations.getcompleted("tags").some((task) => task.id === id));
  },
  "a notification": ({ sdk: { notifications } }, keep) => {
    const txid = fresh("notification");
    notifications.addFromWs({ txid, msg: "event", time: count });
    keep(txid, (tab) => tab.sdk.notifications.find(txid));
  },
  "a notification that is read": ({ sdk: { notifications } }, keep) => {
    const notification = oneOf(notifications.storage.notifications ?? []);
    if (!notification) return;
    notifications.seen([notification.txid!]);
    keep(`${notification.txid} is read`, (tab) => tab.sdk.notifications.find(notification.txid!)?.seen);
  },
  "a block": ({ sdk: { notifications } }) => notifications.wsBlock(count),
  "a deal": ({ sdk: { exchanges }, app }, keep) => {
    const address = fresh("deal");
    ((exchanges.storage.btc ??= {})[app.user.address.value!] ??= {})[address] = { address };
    exchanges.save();
    keep(address, (tab) => tab.sdk.exchanges.find(address));
  },
  "a deal that is over": ({ sdk: { exchanges } }, keep) => {
    const address = oneOf(exchanges.get())?.info.address;
    if (!address) return;
    exchanges.remove("btc", address);
    keep(address, (tab) => !tab.sdk.exchanges.find(address));
  },
  "a feed that is read": ({ sdk: { sharesObserver }, app }, keep) => {
    const [feed, me] = [fresh("feed"), app.user.address.value!];
    sharesObserver.view(feed, 2, 1);
    keep(feed, (tab) => tab.sdk.sharesObserver.storage.viewed[me]?.[feed]);
  },
  "a wallet address": async ({ sdk: { addresses } }, keep) => {
    const address = addresses.addWalletAddress();
    addresses.save();
    keep(address, (tab) => tab.sdk.addresses.storage.addresses.includes(address));
  },
  "a member of the pack": async ({ sdk: { pool }, app }, keep) => {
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
    keep(member.address, async (tab) => {
      const [found] = tab.sdk.pool.getPack(me)!;
      const key = await new Promise((done) => tab.sdk.pool.dumpKey(found, member.address, done));
      return key === member.privateKey;
    });
  },
  "a member less": async ({ sdk: { pool }, app }, keep) => {
    const me = app.user.address.value!;
    const [pack] = pool.getPack(me) ?? [];
    const member = oneOf(pack?.addresses.filter((address) => address !== me) ?? []);
    if (!member || !pack) return;
    pool.remove(pack, member);
    pool.save();
    await pause();
    keep(member, (tab) => !tab.sdk.pool.getPack(me)![0].addresses.includes(member));
  },
  "a late answer": ({ sdk: { activity } }) => {
    host.controls.delay("getuserprofile", below(20));
    activity.adduser("like", boris.address, 1);
  },
};

const ofDevice: typeof ofUser = {
  "a saved post": async ({ sdk: { localshares }, app }, keep) => {
    const id = oneOf(posts);
    if (localshares.status(id) === "saved") {
      await localshares.deleteShare(id);
      return keep(id, (tab) => tab.sdk.localshares.status(id) !== "saved");
    }
    await Promise.all([app.hsdk.share.load(id), app.hsdk.userInfo.load(boris.address)]);
    await localshares.saveShare(app.hsdk.share.get(id));
    keep(id, (tab) => tab.sdk.localshares.status(id) === "saved");
  },
  "a node less": ({ sdk: { node } }, keep) => {
    const name = oneOf(node.sys.userlist)?.host;
    if (!name) return;
    node.sys.revokelocally({ host: name }, (error) => {
      if (!error)
        keep(name, (tab) => (tab.sdk.node.sys.load(), tab.sdk.node.sys.userlist.every((n) => n.host !== name)));
    });
  },
  "a tag less": ({ sdk: { categories } }, keep) => {
    const tag = oneOf(categories.getaddedtags());
    if (!tag) return;
    categories.tag(tag);
    keep(tag, (tab) => !tab.sdk.categories.getaddedtags().includes(tag));
  },
  "a node": ({ sdk: { node } }, keep) => {
    const name = fresh("node");
    node.sys.createlocally({ host: name }, (error) => {
      if (!error)
        keep(name, (tab) => (tab.sdk.node.sys.load(), tab.sdk.node.sys.userlist.some((n) => n.host === name)));
    });
  },
  "a tag for feeds": ({ sdk: { categories } }, keep) => {
    const tag = fresh("category");
    categories.tag(tag);
    keep(tag, (tab) => tab.sdk.categories.getaddedtags().includes(tag));
  },
  "a registration": ({ sdk: { registrations } }, keep) => {
    const address = fresh("newcomer");
    registrations.add(address, 3);
    keep(address, (tab) => tab.sdk.registrations.value(address) === 3);
  },
  "a setting": ({ sdk: { usersettings } }, keep) => {
    isFull = false; // a refused one counts in its tab, and is written with the next
    const name = oneOf(["sound", "win", "comments", "answers", "followers", "preview"]);
    const value = !usersettings.meta[name].value;
    usersettings.compose().o[name].set(value);
    keep(name, (tab) => tab.sdk.usersettings.meta[name].value === value);
  },
  "all settings": ({ sdk: { usersettings } }) => usersettings.save(),
  "a period": ({ sdk: { node } }, keep) => {
    const period = oneOf(["1440", "4320", "10080"]);
    node.shares.parameters.get().period.set(period);
    keep("period", (tab) => tab.sdk.node.shares.parameters.stor.period === period);
  },
  "a push token": ({ pushes }, keep) => {
    const token = fresh("token");
    pushes.storage.set({ id: "proxy" } as any, "address", token);
    keep(token, (tab) => tab.pushes.storage.get({ id: "proxy" } as any, "address", token));
  },
};

async function step(tab: Tab): Promise<void> {
  const me = tab.app.user.address.value ?? "";
  isFull = random() < 0.15;
  refusals = 0;
  const keepFor =
    (account: string): Keep =>
    (name, isKept) => {
      if (refusals) told.delete(`${account} ${name}`);
      else told.set(`${account} ${name}`, { account, isKept });
    };
  const table = me && random() < 0.7 ? ofUser : ofDevice;
  const name = oneOf(Object.keys(table));
  const account = table === ofUser ? me : "";
  await running
    .run(tab, async () => table[name](tab, keepFor(account), (gone) => told.delete(`${account} ${gone}`)))
    .catch((error: unknown) => {
      if (!refusals) throw error;
    });
  // notifications give way to what people would miss
  if (refusals) for (const known of told.keys()) if (known.includes(" notification")) told.delete(known);
  isFull = false;
}

async function changeAccount(tab: Tab): Promise<void> {
  await running.run(tab, async () => {
    tab.app.platform.clear();
    tab.app.user = { ...oneOf(users) };
    await start(tab);
  });
}

test.each(Array.from({ length: SEEDS }, (_, n) => FIRST + n))(
  "two tabs lose nothing that they keep (%i)",
  async (seed) => {
    random = seeded(seed);
    told = new Map();
    count = 0;
    const tabs = [await openTab(users[0]), await openTab(users[0])];
    for (let n = 0; n < STEPS; n++) {
      const place = below(2);
      const chance = random();
      if (chance < 0.03) {
        tabs[place].isOpen = false;
        tabs[place] = await openTab(tabs[place].app.user);
      } else if (chance < 0.06) {
        await changeAccount(tabs[place]);
      } else await step(tabs[place]);
      if (random() < 0.1) await pause(below(5));
    }
    for (const tab of tabs) tab.isOpen = false;
    const lost: string[] = [];
    for (const user of users) {
      const tab = await openTab(user);
      const account = user.address.value ?? "";
      await running.run(tab, async () => {
        for (const [name, one] of told)
          if ((one.account || alice.address) === account && !(await one.isKept(tab))) lost.push(name);
      });
      tab.isOpen = false;
    }
    expect(lost).toEqual([]);
    expect(told.size).toBeGreaterThan(STEPS / 3);
  },
);
