import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { alice, openHost } from "../../testHost";

let host: Awaited<ReturnType<typeof openHost>>;
const ustate = () => host.app.platform.sdk.ustate;
const me = (isUpdate?: boolean) => new Promise<any>((done) => ustate().me(done, isUpdate));
const keys = (metrics: { key: string }[]) => metrics.map(({ key }) => key);

beforeEach(async () => void (host = await openHost()));
afterEach(() => host.end());

test("guests have an empty state, and so has an account whose state can't be loaded", async () => {
  expect(await me()).toEqual({});
  expect(host.controls.calls.filter(({ call }) => call === "getuserstate")).toEqual([]);
  host.signIn(alice);
  vi.spyOn(console, "warn").mockImplementation(() => {});
  host.controls.fail("getuserstate", { error: -32000 });
  expect(await me()).toEqual({});
  expect(ustate().validationcurrent(null, "postunspent")).toBe("info");
});

test("publishing changes the amounts at once, until a node reports the state again", async () => {
  host.signIn(alice);
  const state = { address: alice.address, post_unspent: 1, post_spent: 4, score_unspent: 0 };
  host.controls.answer("getuserstate", [state], Infinity);
  await me();
  const listener = vi.fn();
  ustate().clbks.page = listener;
  expect([ustate().validationcurrent(null, "postunspent"), ustate().validationcurrent(null, "scoreunspent")]).toEqual([
    false,
    "scoreunspent",
  ]);
  for (const kind of ["post", "post", "video"]) ustate().change(null, kind);
  expect(listener).toHaveBeenCalledTimes(3);
  expect(await me()).toMatchObject({ post_unspent: 0, post_spent: 6, video_unspent: 0, video_spent: 1 });
  expect(ustate().validationcurrent(alice.address, "postunspent")).toBe("postunspent");
  expect(await me(true)).toEqual(state);
});

test("limits can be low or used up", () => {
  const { haslowlimits, haszerolimits } = ustate();
  const videos = (unspent: number, spent: number) => ({ video_unspent: unspent, video_spent: spent });
  expect([videos(1, 2), videos(1, 3), undefined].map((state) => keys(haslowlimits(state)))).toEqual([
    [],
    ["video"],
    [],
  ]);
  expect(keys(haslowlimits({ post_unspent: 3, comment_score_unspent: 11, complain_unspent: 4 }))).toEqual(["post"]);
  expect(keys(haszerolimits({ post_unspent: "0" as any, score_unspent: 1 }))).toEqual(["post"]);
});

test("the first unmet requirement is returned", async () => {
  host.signIn(alice);
  const lacking = async (state: object) => {
    host.controls.answer("getuserstate", [{ address: alice.address, ...state }]);
    await me(true);
    return new Promise((done) => ustate().canincrease({ template: "trial" }, done));
  };
  expect(await lacking({ reputation: 500 })).toEqual({ balance: true, canuseapplacation: true });
  expect(await lacking({ balance: 1e9, reputation: 99 })).toEqual({ reputation: true, canuseapplacation: true });
  expect(await lacking({ balance: 1e9, reputation: 100 })).toEqual({ trial: true });
  expect(await lacking({ balance: 1e9, reputation: 100, trial: true })).toEqual({});
});
