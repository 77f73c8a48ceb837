/**
 * Loading and editing the own profile while one of two proxies is dead, lags behind or returns false data: on a device that knows
 * the profile, and on a new one.
 */
import "fake-indexeddb/auto";
import { alice, boris, openPlatform, signIn } from "#entities/platform/testPlatform";
import { accountFromKey } from "../../../devnet/accounts";
import { createPinia, setActivePinia } from "pinia";
import { afterAll, beforeEach, describe, expect, it, vi } from "vitest";
import { ref, shallowRef } from "vue";
import { loadPlatform } from "#entities/platform/appInitializer";
import { legacyAppConfig } from "#entities/platform/legacyApp";
import { firstRecord } from "#entities/platform/nodeFields";
import { sendProfile } from "#entities/platform/profileEdit";
import { profileRecord } from "#entities/platform/profileRecord";
import { Actions, type Action } from "#entities/platform/queue/index";
import { Profiles } from "#entities/platform/sdk/profiles";
import { sleep } from "#shared/lib/async/timeout";
import type { MatrixClientService } from "#entities/chat/matrix/index";
import { pushDisplayName } from "./chatStart/displayName";
import { editUserData } from "./editProfile";
import { fetchUserInfo } from "./ownProfile";
import { checkPublishedKeys } from "./publishedKeys";
import type { AuthState } from "./state";

vi.mock("#entities/chat/matrix/index", () => ({}));
vi.spyOn(console, "warn").mockImplementation(() => {});

const { controls, close } = await openPlatform();
afterAll(close);
const service = await loadPlatform();
await service.initApi();
const userInfo = service.people;

const newState = (person = alice) =>
  ({
    activeAddress: ref(person.address),
    address: ref(person.address),
    privateKey: ref(person.privateKey),
    userInfo: shallowRef(null),
    keyState: ref("unknown"),
    isPlatformUnreachable: ref(false),
    isProfileDisputed: ref(false),
    matrixReady: ref(false),
    registrationPending: ref(false),
    registrationProfile: ref(null),
  }) as unknown as AuthState;

/** Ends all faults, mines a block, and returns the profile that the chain has then. */
async function mineAndLoadProfile() {
  controls.clearFaults();
  controls.mine();
  return firstRecord(await service.api.rpc("getuserprofile", [[alice.address]])) as { n: string; a: string; k: string };
}
/** The transactions that the proxies have received, in hex. */
const transactions = () =>
  controls.calls.filter(({ call }) => call.startsWith("sendraw")).map(({ body }) => String(body.parameters[0]));
/** Each transaction is sent to both proxies; the second may receive it during the next test. */
const sentBefore = new Set<string>();
const countNewTransactions = () => transactions().filter((hex) => !sentBefore.has(hex)).length;

/** What a proxy may return in place of Alice's profile. */
const lies: [string, (profile: object) => object[]][] = [
  ["another person's keys", (profile) => [{ ...profile, k: boris.chatKeys.join() }]],
  ["no keys", (profile) => [{ ...profile, k: "" }]],
  ["another name and no keys", (profile) => [{ ...profile, n: "Mallory", a: "Send me coins", k: "" }]],
  ["another number", (profile) => [{ ...profile, id: 7 }]],
  ["no profile", () => []],
  ["invalid data", () => [null, { address: alice.address, n: 5, k: {} }] as object[]],
];

/** Makes the second proxy's node lag behind by this many minutes. It doesn't know any profile. */
function letSecondNodeLag(minutes: number): void {
  type Block = { height: number; time: number };
  const back = ({ height, time }: Block) => ({ height: height - minutes, time: time - minutes * 60 });
  controls.lie(1, "getuserprofile", []);
  controls.lie(1, "getnodeinfo", (info: Block) => ({ ...info, height: info.height - minutes, lastblock: undefined }));
  controls.lie(1, "getmissedinfo", ([block]: Block[]) => [back(block)]);
}

it.each([0, 1])(
  "finds a new account, but no made-up one, while one node lags behind, when proxy %i is asked first",
  async (asked) => {
    const newcomer = accountFromKey(`${asked}d`.repeat(32));
    await service.api.set.current(service.api.get.proxies()[asked].id);
    signIn(newcomer);
    const loadProfile = () => service.loadUsersInfoRaw([newcomer.address]);

    const madeUp = { address: newcomer.address, id: 5, n: "Newcomer", k: newcomer.chatKeys.join() };
    controls.lie(0, "getuserprofile", [madeUp]);
    controls.lie(0, "getnodeinfo", (info: object) => ({ ...info, height: 1e9, lastblock: { height: 1e9 } }));
    expect(await loadProfile(), "nothing was published").not.toMatchObject([{ k: madeUp.k }]);
    controls.clearFaults();

    controls.createAccount({ secret: newcomer.privateKey, name: `Newcomer ${asked}` });
    letSecondNodeLag(200);
    expect(await loadProfile()).toHaveLength(1);
    controls.clearFaults();
  },
);

it.each([
  ["dead", "0e", () => controls.stopProxy(1)],
  ["lagging far behind", "1e", async () => letSecondNodeLag(200)],
  [
    "dead, and the other returns no transaction ids",
    "4e",
    async () => {
      controls.lie(0, "getuserprofile", (profiles: object[]) =>
        profiles.map((profile) => ({ ...profile, hash: undefined })),
      );
      await controls.stopProxy(1);
    },
  ],
])(
  "registers an account and edits its profile, also on a new device, while one proxy is %s",
  async (_fault, secret, startFault) => {
    setActivePinia(createPinia());
    const newcomer = accountFromKey(secret.repeat(32));
    signIn(newcomer);
    for (let i = 0; i < 3; i++) controls.giveCoins(newcomer.address, 1);
    controls.mine();
    await startFault();
    const { address } = newcomer;
    const isRegistered = async () => (await service.loadUsersInfoRaw([address])).length > 0;
    const register = () => service.registerUserProfile(address, { name: `Newcomer ${secret}` }, newcomer.chatKeys);
    await Promise.all([register(), register()]); // as after a double click
    expect(service.actions.getAccounts()[address].getActions("userInfo")).toHaveLength(1);
    expect(await isRegistered()).toBe(false);
    controls.mine();
    expect(await isRegistered()).toBe(true);
    const auth = newState(newcomer);
    await fetchUserInfo(auth);
    expect(await editUserData(auth, { about: "Edited" })).toHaveProperty("success", true);
    controls.mine();
    await userInfo.forget(address); // as on a new device
    expect(await editUserData(auth, { site: "https://new.example" })).toHaveProperty("success", true);
    controls.mine();
    await controls.startProxy(1);
    controls.clearFaults();
    await fetchUserInfo(auth, { update: true });
    expect(auth.userInfo.value).toMatchObject({ about: "Edited", site: "https://new.example" });
  },
);

it.each([
  [0, "50"],
  [11, "52"],
])("completes a profile with only %i chat keys while one proxy is dead", async (known, secret) => {
  const person = controls.createAccount({ secret: secret.repeat(32), name: `Olga ${known}`, coins: 2 });
  const before = { n: `Olga ${known}`, l: "en", a: "I like trains", s: "None yet", i: "", b: '["PMine"]', r: "" };
  controls.publish(person.address, "userInfo", { ...before, k: person.chatKeys.slice(0, known).join() });
  controls.mine();
  signIn(person);
  await controls.stopProxy(1);
  const auth = newState(person);
  await fetchUserInfo(auth);
  await checkPublishedKeys(auth);
  controls.mine();
  await controls.startProxy(1);
  const profile = firstRecord(await service.api.rpc("getuserprofile", [[person.address]]));
  expect(profile).toMatchObject({ ...before, k: person.chatKeys.join() });
});

it("does not publish the profile of a cancelled registration once coins arrive", async () => {
  const newcomer = accountFromKey("2e".repeat(32));
  const { address, chatKeys } = newcomer;
  signIn(newcomer);
  await expect(service.registerUserProfile(address, { name: "Nobody" }, chatKeys)).rejects.toBeDefined();
  service.clearPendingUserInfoAction(address);
  controls.giveCoins(address, 1);
  controls.mine();
  const account = service.actions.getAccounts()[address];
  await account.loadUnspents();
  const [action] = account.getActions("userInfo");
  await action.processingWithIteractions().catch(() => {});
  expect(action.txid).toBeUndefined();
});

it("does not send the home server a name that only one proxy has returned", async () => {
  signIn(alice);
  await userInfo.forget(alice.address);
  const auth = newState();
  const setDisplayName = vi.fn(async () => {});
  const server = {
    isReady: () => true,
    getSyncState: () => "SYNCING",
    setDisplayName,
  } as unknown as MatrixClientService;
  const updateDisplayName = async () => {
    await fetchUserInfo(auth, { update: true });
    pushDisplayName(alice.address, auth.userInfo.value, server);
  };
  controls.lie(0, "getuserprofile", ([profile]: object[]) => [{ ...profile, n: "Mallory" }]);
  await controls.stopProxy(1);
  await updateDisplayName();
  expect(setDisplayName).not.toHaveBeenCalled();
  await controls.startProxy(1);
  await updateDisplayName();
  expect(setDisplayName).toHaveBeenCalledExactlyOnceWith("Alice");
});

it("with one proxy left, bases an edit only on a profile that the account has signed or this device knows", async () => {
  setActivePinia(createPinia());
  controls.clearFaults();
  const profile = { n: "Alice", l: "en", a: "", s: "", i: "", b: '["PMine"]', r: "PFriend", k: alice.chatKeys.join() };
  controls.publish(alice.address, "userInfo", profile);
  controls.mine();
  await userInfo.forget(alice.address);
  const auth = newState();
  const edit = async (site: string) => (await editUserData(auth, { name: "Alice", site })).success;
  await service.api.set.current(service.api.get.proxies()[0].id);
  await controls.stopProxy(1);
  for (const lie of [(one: object) => [{ ...one, b: '["PMallory"]', r: "PMallory", k: "" }], () => []]) {
    controls.lie(0, "getuserprofile", ([one]: object[]) => lie(one));
    await fetchUserInfo(auth);
    await checkPublishedKeys(auth);
    expect(await edit("https://new.example")).toBe(false);
    expect(auth.keyState.value).toBe("unknown");
  }
  controls.clearFaults();
  expect(await edit("https://new.example")).toBe(true);
  controls.mine();
  controls.lie(0, "getuserprofile", ([one]: object[]) => [{ ...one, b: '["PMallory"]' }]);
  expect(await edit("https://known.example")).toBe(true);
  await controls.startProxy(1);
  expect(await mineAndLoadProfile()).toMatchObject({ s: "https://known.example", b: profile.b, r: profile.r });
});

it.each([
  ["returns the same", async () => {}],
  ["is dead", () => controls.stopProxy(0)],
  [
    "returns the previous profile",
    async () => controls.lie(0, "getuserprofile", ([one]: object[]) => [{ ...one, a: "From here" }]),
  ],
])("an edit keeps the changes of another device while a proxy %s", async (fault, startFault) => {
  setActivePinia(createPinia());
  controls.clearFaults();
  signIn(alice);
  const [here, phone] = [newState(), newState()];
  await fetchUserInfo(here, { update: true });
  const edit = async (auth: AuthState, texts: object) =>
    expect(await editUserData(auth, texts)).toHaveProperty("success", true);
  await edit(here, { about: "From here" });
  await edit(here, { site: "https://here.example" }); // while no block has the first
  expect(await mineAndLoadProfile()).toMatchObject({ a: "From here", s: "https://here.example" });

  const laptop = new Profiles(service.api, () => alice.address);
  await laptop.load([alice.address], false, true);
  await sleep(1000); // the chain counts in seconds
  await edit(phone, { about: `From my phone, ${fault}` });
  await laptop.latest([alice.address]); // no block has it yet
  controls.mine();
  await startFault();
  expect(await laptop.loadVerified(alice.address)).toMatchObject({
    a: `From my phone, ${fault}`,
    s: "https://here.example",
  });
  await controls.startProxy(0);
});

it("keeps an edit that is made while the profile is being loaded", async () => {
  controls.clearFaults();
  signIn(alice);
  const laptop = new Profiles(service.api, () => alice.address);
  await laptop.load([alice.address], false, true);
  const auth = newState();
  const edits: { published: object; txid: string }[] = [];
  for (const about of ["First", "Second"]) {
    const { action } = (await editUserData(auth, { about })) as { action: Action };
    edits.push({ published: action.object.export(), txid: action.txid! });
  }
  const keep = ({ published, txid }: (typeof edits)[number]) => laptop.keep(alice.address, published, txid);
  keep(edits[0]);
  controls.delay("getrawtransaction", 500, 9);
  const loading = laptop.load([alice.address], false, true);
  await sleep(300);
  keep(edits[1]);
  await loading;
  expect(laptop.get(alice.address)).toMatchObject({ about: "Second" });
  controls.clearFaults();
});

it("publishes a temporarily rejected edit together with the next one", async () => {
  signIn(alice);
  const auth = newState();
  await fetchUserInfo(auth);
  controls.fail("sendrawtransactionwithmessage", { error: 28 }, 2);
  for (const texts of [{ about: "Refused" }, { site: "https://taken.example" }])
    expect(await editUserData(auth, texts)).toHaveProperty("success", true);
  expect(await mineAndLoadProfile()).toMatchObject({ a: "Refused", s: "https://taken.example" });
});

it("an edit keeps the changes just made in another tab", async () => {
  signIn(alice);
  const tab = new Actions(legacyAppConfig, service.api);
  tab.load();
  const processing = vi.spyOn(service.actions, "processing").mockReturnValue(); // in a browser, a lock keeps this tab from sending it as well
  await sendProfile(tab, alice.address, profileRecord({ name: "Alice", about: "Other tab" }, alice.chatKeys, null));
  processing.mockRestore();
  expect(await editUserData(newState(), { site: "https://tab.example" })).toHaveProperty("success", true);
  expect(await mineAndLoadProfile()).toMatchObject({ a: "Other tab", s: "https://tab.example" });
});

/** Edits the profile on another device, which has its own queue. No block has the edit yet. */
async function editOnPhone(about: string): Promise<void> {
  const stored = new Map<string, string>();
  const phone = new Actions(legacyAppConfig, service.api, {
    getItem: (key) => stored.get(key) ?? null,
    setItem: (key, value) => void stored.set(key, value),
  });
  await sendProfile(phone, alice.address, profileRecord({ name: "Alice", about }, alice.chatKeys, null));
}

it("an edit waits until a block has the one just made on another device, or a timeout has passed", async () => {
  signIn(alice);
  await sleep(1000); // the chain counts in seconds
  await editOnPhone("From my phone");
  const edit = () => editUserData(newState(), { site: "https://laptop.example" });
  expect(await edit()).toHaveProperty("error", "actions_waitConfirmation");
  vi.setSystemTime(Date.now() + 10 * 60_000);
  await userInfo.loadVerified(alice.address);
  vi.useRealTimers();
  controls.mine();
  expect(await edit()).toHaveProperty("success", true);
  expect(await mineAndLoadProfile()).toMatchObject({ a: "From my phone", s: "https://laptop.example" });
});

it("an edit keeps the changes of another device that are mined while the nodes are being asked", async () => {
  signIn(alice);
  await sleep(1000); // the chain counts in seconds
  await editOnPhone("From my phone, just now");
  controls.delay("txunspent", 500, 2);
  const editing = editUserData(newState(), { site: "https://block.example" });
  await sleep(250);
  controls.mine();
  expect(await editing).toHaveProperty("success", true);
  expect(await mineAndLoadProfile()).toMatchObject({ a: "From my phone, just now", s: "https://block.example" });
});

it("shows a later edit of another device in place of a temporarily rejected one", async () => {
  signIn(alice);
  const auth = newState();
  controls.fail("sendrawtransactionwithmessage", { error: 28 }, 2);
  await editUserData(auth, { about: "Earlier" });
  await sleep(1000); // the chain counts in seconds
  await editOnPhone("Later");
  controls.mine();
  await fetchUserInfo(auth, { update: true });
  expect(auth.userInfo.value).toHaveProperty("about", "Later");
});

it("shows an edit that is still being sent after a reload", async () => {
  signIn(alice);
  const before = transactions().length;
  controls.delay("sendrawtransactionwithmessage", 500, 2);
  const sending = editUserData(newState(), { about: "On its way" });
  await expect.poll(() => transactions().length).toBeGreaterThan(before);
  const reloaded = new Profiles(service.api, () => alice.address, service.actions);
  await reloaded.load([alice.address]);
  expect(reloaded.get(alice.address)).toMatchObject({ about: "On its way" });
  await sending;
});

describe.each([0, 1])("when proxy %i is asked first and proxy 0 returns", (asked) => {
  let auth: AuthState;

  beforeEach(async () => {
    await service.api.set.current(service.api.get.proxies()[asked].id);
    setActivePinia(createPinia());
    signIn(alice);
    controls.clearFaults();
    controls.mine();
    for (const hex of transactions()) sentBefore.add(hex);
    controls.calls.length = 0;
    await userInfo.forget(alice.address);
    auth = newState();
  });

  it.each(lies)("%s, a device that knows the profile keeps it", async (name, lie) => {
    await fetchUserInfo(auth);
    controls.lie(0, "getuserprofile", ([profile]: object[]) => lie(profile));
    userInfo.expire();
    await fetchUserInfo(auth);
    await checkPublishedKeys(auth);
    expect(auth.userInfo.value?.name).toBe("Alice");
    expect(auth.keyState.value).toBe("published");
    expect(countNewTransactions()).toBe(0);

    const about = `Edited ${asked} ${name}`;
    expect(await editUserData(auth, { about })).toMatchObject({ success: true });
    expect(await mineAndLoadProfile()).toMatchObject({ n: "Alice", a: about, k: alice.chatKeys.join() });
  });

  it("a profile that was changed on another device, the change is shown", async () => {
    await fetchUserInfo(auth);
    await sleep(1000); // the chain counts in seconds
    const profile = { n: "Alice", l: "en", a: `From my phone ${asked}`, s: "", i: "", b: "[]", r: "" };
    controls.publish(alice.address, "userInfo", { ...profile, k: alice.chatKeys.join() });
    controls.mine();
    userInfo.expire();
    await fetchUserInfo(auth);
    await expect.poll(() => auth.userInfo.value?.about).toBe(profile.a);
  });

  it.each(lies)("%s, a new device does not sign that", async (_name, lie) => {
    controls.lie(0, "getuserprofile", ([profile]: object[]) => lie(profile));
    await fetchUserInfo(auth);
    await checkPublishedKeys(auth);
    expect(countNewTransactions()).toBe(0);
    const result = await editUserData(auth, { about: "Edited" });
    expect(await mineAndLoadProfile()).toMatchObject({ n: "Alice", k: alice.chatKeys.join() });
    expect(result).toHaveProperty("success", true);
  });

  it("a name cut off in the middle, a new device does not sign that", async () => {
    controls.lie(0, "getuserprofile", ([one]: { s: string }[]) => [{ ...one, n: "Ali", s: `ce${one.s}` }]);
    expect(await editUserData(auth, { about: "Edited" })).toHaveProperty("success", false);
    expect(await mineAndLoadProfile()).toHaveProperty("n", "Alice");
  });
});
