import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { alice, boris, openHost } from "../../testHost";
import { Activity, type ActivityEntry } from "./activity";

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => {
  host = await openHost();
  host.signIn(alice);
});
afterEach(() => host.end());

const activity = () => host.app.platform.sdk.activity;
const person = (name: string, value = 1, address = `Z${name}`) => ({
  id: address,
  index: name.toLowerCase(),
  name,
  address,
  image: "https://pictures.example/1.png",
  subscribers_count: 1,
  subscribes_count: 0,
  value,
});
const names = (entries: unknown) => (entries as ActivityEntry[]).map(({ index }) => index);

test("repeated ratings of an account add up, and a name's new owner replaces the old one", () => {
  for (const value of [0, 3]) expect(activity().add("like", "user", person("Boris", value))).toBeUndefined();
  expect(activity().latest.like).toMatchObject([{ data: { value: 4 } }]);
  expect(activity().add("like", "user", { ...person("Cato"), image: "" })).toBe("validation");
  activity().add("like", "user", person("Dora", 4));
  activity().add("subscribe", "user", person("Boris"));
  expect(activity().getbestaddress()).toBe("ZDora"); // of accounts with equal ratings, the latest one
  expect(activity().has("users", "ZBoris")).toEqual({
    activities: [
      { k: "like", p: 50 },
      { k: "subscribe", p: 100 },
    ],
    point: 151,
  });
  activity().add("like", "user", person("Dora", 1, "Zother"));
  expect(activity().latest.like.map(({ id }) => id)).toEqual(["Zother", "ZBoris"]);
});

test("interesting accounts are recent ones, without the user and merely visited accounts", () => {
  vi.spyOn(host.app.platform, "currentTime").mockReturnValueOnce(1000).mockReturnValueOnce(2000).mockReturnValue(3000);
  activity().add("video", "user", person("Boris"));
  activity().add("other", "user", person("Cato"));
  activity().add("like", "user", person("Dora"));
  activity().add("like", "user", person("Alice", 1, alice.address));
  activity().add("visited", "user", person("Eva"));
  // 1000 plus the points for the interaction, weighted by its date: from 0 for the oldest to 1 for the newest
  expect(activity().getinterestingUsers()).toEqual([
    { address: "ZBoris", probability: 0 },
    { address: "ZCato", probability: 1010 / 2 },
    { address: "ZDora", probability: 1050 },
  ]);
});

test("entries of two tabs are merged, and entries of other accounts are not visible", async () => {
  const other = new Activity(host.app.platform);
  activity().addsearch("Birds");
  other.addsearch("Cats");
  activity().addsearch("birds");
  const search = (of = new Activity(host.app.platform)) => names(of.getlatest(["search"], "str", 5));
  expect(search().toSorted()).toEqual(["birds", "cats"]);

  host.app.platform.clear();
  host.signIn(null);
  expect(search(activity())).toEqual([]);
  activity().addsearch("a guest's");
  host.signIn(alice);
  expect(search(activity()).toSorted()).toEqual(["birds", "cats"]);

  host.controls.createAccount({ secret: boris.privateKey, name: "Boris", image: "https://pictures.example/1.png" });
  activity().adduser("like", boris.address, 5);
  host.signIn(boris);
  await vi.waitFor(() => expect(host.app.hsdk.userInfo.get(boris.address)).toBeTruthy());
  expect([search(activity()), activity().latest]).toEqual([[], {}]);
  activity().adduser("like", boris.address, "5");
  await vi.waitFor(() => expect(activity().latest.like).toMatchObject([{ index: "boris", data: { value: 5 } }]));

  host.app.platform.clear();
  host.signIn(alice);
  expect(search(activity()).toSorted()).toEqual(["birds", "cats"]);
  const { activity: latest } = JSON.parse(host.stored.get(activity().key())!);
  host.stored.delete(activity().key());
  host.stored.set("latestactivity", JSON.stringify({ activity: latest, account: alice.address })); // the format of earlier versions
  activity().load();
  activity().addsearch("fish");
  expect(search().toSorted()).toEqual(["birds", "cats", "fish"]);
  expect(host.stored.has("latestactivity")).toBe(false);
});
