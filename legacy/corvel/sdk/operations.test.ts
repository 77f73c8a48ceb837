import { inspect } from "node:util";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Collection, Comment, CommentScore, Settings } from "#entities/platform/records/index";
import { alice, boris, openHost } from "../testHost";
import type { Sdk } from "./index";

vi.mock("../../toolkit/index", async (original) => {
  const nothing = () => ({});
  return { ...(await original<object>()), dialog: nothing, sitemessage: nothing, successCheck: nothing };
});

/** Calls an operation with the callback `done`, or returns its result or promise. */
type Call = (sdk: Sdk, done: (...answer: any[]) => void) => unknown;

const [me, other, id] = [alice.address, boris.address, "c0".repeat(32)];
function comment(): Comment {
  const record = new Comment(id);
  record.message.set("hello");
  return record;
}
function rating(): CommentScore {
  const record = new CommentScore();
  record.comment.set(id);
  record.address.set(other);
  record.value.set(1);
  return record;
}
const link = JSON.stringify({ ad: other, v: 1 });
const pay = { time: 1, percent: 2 };

/** Operations that use callbacks. */
const withCallback: Record<string, Call> = {
  "theme.load": ({ theme }, done) => theme.load(done),
  "uiScale.load": ({ uiScale }, done) => uiScale.load(done),
  "usersettings.init": ({ usersettings }, done) => usersettings.init(done),
  "user.get": ({ user }, done) => void user.get(done),
  "user.meUpdate": ({ user }, done) => void user.meUpdate(done),
  "user.getfullfb": ({ user }, done) => void user.getfullfb(done),
  "user.accSet": ({ user }, done) => user.accSet(new Settings(), done),
  "user.accSetMy": ({ user }, done) => user.accSetMy({ pin: id }, done),
  "user.subscribeRef": ({ user }, done) => user.subscribeRef(done),
  "ustate.get": ({ ustate }, done) => void ustate.get(other, done),
  "ustate.me": ({ ustate }, done) => ustate.me(done),
  "ustate.meUpdate": ({ ustate }, done) => ustate.meUpdate(done),
  "ustate.canincrease": ({ ustate }, done) => ustate.canincrease({ template: "trial" }, done),
  "notifications.initcl": ({ notifications }, done) => notifications.initcl(done),
  "users.get": ({ users }, done) => void users.get([me, other], done),
  "users.getone": ({ users }, done) => void users.getone(other, done),
  "users.addressByName": ({ users }, done) => users.addressByName("boris", done),
  "users.nameExist": ({ users }, done) => users.nameExist("boris", done),
  "users.setCover": ({ users }, done) => users.setCover("https://images.example/1", done),
  "users.setMonetization": ({ users }, done) => users.setMonetization(true, done),
  "users.checkFreeMoney": ({ users }, done) => users.checkFreeMoney(other, done),
  "users.requestFreeMoney": ({ users }, done) => users.requestFreeMoney(done),
  "users.getRecommendedAccounts": ({ users }, done) => users.getRecommendedAccounts(done),
  "users.getTopAccounts": ({ users }, done) => users.getTopAccounts({}, {}, done),
  "contents.get": ({ contents }, done) => contents.get(other, done),
  "paidsubscription.setcondition": ({ paidsubscription }, done) => paidsubscription.setcondition(3, done),
  "captcha.load": ({ captcha }, done) => captcha.load(done),
  "captcha.get": ({ captcha }, done) => captcha.get(done),
  "captcha.getHex": ({ captcha }, done) => captcha.getHex(done),
  "captcha.make": ({ captcha }, done) => captcha.make("text", null, done),
  "categories.load": ({ categories }, done) => categories.load(done),
  "activity.load": ({ activity }, done) => activity.load(done),
  "recommendations.init": ({ recommendations }, done) => recommendations.init(done),
  "tags.get": ({ tags }, done) => tags.get("", 10, 0, "en", done),
  "tags.cloud": ({ tags }, done) => tags.cloud(done),
  "tags.getfastsearch": ({ tags }, done) => tags.getfastsearch(done),
  "tags.search": ({ tags }, done) => tags.search("fun", done),
  "memtags.load": ({ memtags }, done) => memtags.load(done),
  "search.get fs": ({ search }, done) => search.get("cats", "fs", 0, 10, 1, done),
  "search.get all": ({ search }, done) => search.get("cats", "all", 0, 10, 1, done),
  "search.get users": ({ search }, done) => search.get("boris", "users", 0, 10, 1, done),
  "comments.getbyid": ({ comments }, done) => comments.getbyid(id, done),
  "comments.getclear": ({ comments }, done) => comments.getclear(id, "", done),
  "comments.last": ({ comments }, done) => comments.last(done),
  "comments.send": ({ comments }, done) => comments.send(comment(), done),
  "comments.delete": ({ comments }, done) => comments.delete(comment(), done),
  "comments.upvote": ({ comments }, done) => comments.upvote(rating(), done),
  "comments.users": ({ comments }, done) => comments.users([{ address: other }], done),
  "comments.loadblocked": ({ comments }, done) => comments.loadblocked(done),
  "postscores.get": ({ postscores }, done) => postscores.get(id, done),
  "likes.get": ({ likes }, done) => likes.get([id], done),
  "upvote.checkvalue": ({ upvote }, done) => upvote.checkvalue(1, done),
  "localshares.initclbk": ({ localshares }, done) => localshares.initclbk(done),
  "videos.init": ({ videos }, done) => videos.init(done),
  "videos.paddingplaceholder": ({ videos }, done) => videos.paddingplaceholder("peertube://a.test/1", () => done()),
  "collections.load.byid": ({ collections }, done) => collections.load.byid(id, done),
  "collections.load.byids": ({ collections }, done) => collections.load.byids([id], done),
  "collections.load.profile": ({ collections }, done) => collections.load.profile(other, done),
  "jury.getcountforme": ({ jury }, done) => jury.getcountforme(done),
  "payments.prepare": ({ payments }, done) => payments.prepare(done),
  "broadcaster.init": ({ broadcaster }, done) => broadcaster.init(done),
  "faqLangs.get": ({ faqLangs }, done) => faqLangs.get(done),
  "articles.init": ({ articles }, done) => articles.init(done),
  "sharesObserver.init": ({ sharesObserver }, done) => sharesObserver.init(done),
  "sharesObserver.load": ({ sharesObserver }, done) => sharesObserver.load(done),
  "lentaMethod.load": ({ lentaMethod }, done) => lentaMethod.load(done),
};

/** Operations that return their result or a promise. */
const withResult: Record<string, Call> = {
  "theme.set": ({ theme }) => theme.set("black"),
  "uiScale.set": ({ uiScale }) => uiScale.set("large"),
  "usersettings.compose": ({ usersettings }) => usersettings.compose().o.sound.set(false),
  "keys.init": ({ keys }) => keys.init(),
  "keys.need": ({ keys }) => keys.need(),
  "keys.haskeys": ({ keys }) => keys.haskeys(),
  "keys.error": ({ keys }) => keys.error("why"),
  "user.type": ({ user }) => [
    user.type(other),
    user.isjury(),
    user.me(),
    user.itisme(other),
    user.deletedaccount(other),
  ],
  "user.stateAction": ({ user }) => user.stateAction(() => {}, {}),
  "user.loadRelation": ({ user }) => user.loadRelation(other, "subscribes"),
  "user.getaccountearning": ({ user }) => user.getaccountearning(other),
  "user.mystatisticnov": ({ user }) => user.mystatisticnov(),
  "user.statistic": ({ user }) => user.statistic(other, 1),
  "user.reputationBlockedRedirect": ({ user }) => user.reputationBlockedRedirect(other),
  "ustate.change": ({ ustate }) => ustate.change(me, "post"),
  "ustate.validationcurrent": ({ ustate }) => ustate.validationcurrent(null, "postunspent"),
  "notifications.addFromWs": ({ notifications }) => notifications.addFromWs({ txid: id }),
  "notifications.seen": ({ notifications }) => notifications.seen([id]),
  "notifications.seenall": ({ notifications }) => notifications.seenall(),
  "notifications.wsBlock": ({ notifications }) => notifications.wsBlock(7),
  "missed.get": ({ missed }) => missed.get(1),
  "newmaterials.update": ({ newmaterials }) => newmaterials.update({ sharesSubscr: 1 }),
  "newmaterials.see": ({ newmaterials }) => newmaterials.see("sub"),
  "users.getCover": ({ users }) => users.getCover(other),
  "users.checkMonetization": ({ users }) => users.checkMonetization(other),
  "users.commonuserpoint": ({ users }) => users.commonuserpoint(other),
  "paidsubscription.checkvisibilityStrong": ({ paidsubscription }) => paidsubscription.checkvisibilityStrong(other),
  "paidsubscription.getcondition": ({ paidsubscription }) => paidsubscription.getcondition(other),
  "categories.select": ({ categories }) => categories.select("c2"),
  "categories.add": ({ categories }) => categories.add({ id: "own", name: "Own", tags: ["a"] }),
  "categories.clear": ({ categories }) => categories.clear(),
  "activity.adduser": ({ activity }) => activity.adduser("like", other, 1),
  "activity.addsearch": ({ activity }) => activity.addsearch("cats"),
  "recommendations.schedulermake": ({ recommendations }) => recommendations.schedulermake(),
  "recommendations.getshares": ({ recommendations }) => recommendations.getshares(2),
  "memtags.add": ({ memtags }) => memtags.add(["cats"]),
  "memtags.getprobtags": ({ memtags }) => memtags.getprobtags(),
  "comments.saveblocked": ({ comments }) => comments.saveblocked(),
  "localshares.saveShare": ({ localshares }) => localshares.saveShare(null),
  "localshares.deleteAll": ({ localshares }) => localshares.deleteAll(),
  "localshares.deleteShare": ({ localshares }) => localshares.deleteShare(id),
  "videos.info": ({ videos }) => videos.info(["peertube://a.test/2", "https://youtu.be/abcdefghijk"]),
  "videos.infoWithShares": ({ videos }) => videos.infoWithShares(["peertube://a.test/3"]),
  "videos.history": ({ videos }) => [videos.historyset(id, pay), videos.historyget(id), videos.historygetall()],
  "videos.unposted.remove": ({ videos }) => videos.unposted.remove("peertube://a.test/1"),
  "videos.save": ({ videos }) => videos.save(),
  "feed.get": ({ feed }) => feed.get(),
  "feed.get of an author": ({ feed }) => feed.get({ author: other }),
  "collections.enableEditMode": ({ collections }) => collections.enableEditMode(new Collection("en")),
  "collections.opennewcollectionwindow": ({ collections }) => collections.opennewcollectionwindow(),
  "miniapps.getall": ({ miniapps }) => miniapps.getall(),
  "miniapps.getbyid": ({ miniapps }) => miniapps.getbyid("app"),
  "jury.getalljury": ({ jury }) => jury.getalljury(),
  "jury.getjuryassigned": ({ jury }) => jury.getjuryassigned(other),
  "jury.getjurymoderators": ({ jury }) => jury.getjurymoderators(id),
  "jury.sendverdict": ({ jury }) => jury.sendverdict({ id }, 1),
  "external.getFromHash": ({ external }) => external.getFromHash(link),
  "external.getObjectFromHash": ({ external }) => external.getObjectFromHash(link),
  "payments.save": ({ payments }) => payments.save({ txid: id, account: me }, link),
  "payments.load": ({ payments }) => payments.load(link),
  "payments.get": ({ payments }) => payments.get(),
  "payments.getLastShipment": ({ payments }) => payments.getLastShipment(),
  "payments.remove": ({ payments }) => payments.remove(link),
  "translate.share.request": ({ translate }) => translate.share.request(id, "ru"),
  "translate.comment.request": ({ translate }) => translate.comment.request(id, "ru"),
  "registrations.add": ({ registrations }) => registrations.add(me, 3),
  "registrations.donotshowprivate": ({ registrations }) => registrations.donotshowprivate(),
  "articles.save": ({ articles }) => articles.save(),
  "articles.uploadresources": ({ articles }) =>
    articles.uploadresources({ ...articles.empty(), content: { blocks: [] } as any }),
  "sharesObserver.view": ({ sharesObserver }) => [sharesObserver.view("sub", 2, 1), sharesObserver.hasnew("sub")],
  "lentaMethod.set": ({ lentaMethod }) => lentaMethod.set("historical"),
  // these run last, since they change the signed-in account
  "user.deleteaccount": ({ user }) => user.deleteaccount(),
};

let host: Awaited<ReturnType<typeof openHost>>;
beforeEach(async () => {
  for (const kind of ["warn", "error"] as const) vi.spyOn(console, kind).mockImplementation(() => {});
  host = await openHost();
  host.app.appready = true;
  host.controls.createAccount({ secret: alice.privateKey, name: "alice", coins: 5 });
  host.controls.createAccount({ secret: boris.privateKey, name: "boris" });
});
afterEach(async () => {
  await host.end();
  vi.restoreAllMocks();
});

async function signInAlice(): Promise<void> {
  host.signIn(alice);
  await host.app.Actions.prepare();
  host.app.Actions.addAccount(alice.address);
  await host.app.platform.sdk.node.get.timepr();
}
const refuse = () => {
  throw new DOMException("no", "QuotaExceededError");
};

test.each<[string, () => unknown]>([
  ["signed in", signInAlice],
  ["as a guest", () => host.app.platform.sdk.node.get.timepr()],
  [
    "without a node",
    async () => {
      await signInAlice();
      [0, 1].forEach(host.controls.stopNode);
    },
  ],
  [
    "with a full storage",
    async () => {
      await signInAlice();
      vi.stubGlobal("localStorage", Object.assign(localStorage, { setItem: refuse }));
    },
  ],
  [
    "with local storage blocked",
    async () => {
      await signInAlice();
      Object.defineProperty(globalThis, "localStorage", { configurable: true, get: refuse });
    },
  ],
])("every operation calls back exactly once: %s", async (_case, prepare) => {
  await prepare();
  const { sdk } = host.app.platform;
  const answers: Record<string, number> = {};
  const countAnswer = (name: string) => () => void answers[name]++;
  for (const [name, call] of Object.entries({ ...withCallback, ...withResult })) {
    answers[name] = 0;
    const result = call(sdk, countAnswer(name));
    if (name in withResult) Promise.resolve(result).then(countAnswer(name), countAnswer(name));
  }
  const once = Object.fromEntries(Object.keys(answers).map((name) => [name, 1]));
  await vi.waitFor(() => expect(answers).toEqual(once), { timeout: 60_000, interval: 100 });
  await new Promise((done) => setTimeout(done, 100));
  expect(answers).toEqual(once);
});

test("no data of an account is available to the next one, not even from late answers", async () => {
  await signInAlice();
  const { platform, hsdk } = host.app;
  host.controls.answer("search", { posts: { data: [{ txid: id }] } }, Infinity);
  const { "user.deleteaccount": _last, ...others } = { ...withCallback, ...withResult };
  const running = Object.values(others).map(async (call) => call(platform.sdk, () => {}));
  host.signIn(null);
  platform.clear();
  hsdk.clearStorageAndObjects();
  host.signIn(boris);
  await Promise.allSettled(running);
  await new Promise((done) => setTimeout(done, 500));
  delete platform.paidsubscriptionCache[alice.address]; // a separate cache for each user, so Alice's may stay
  const left = inspect([platform.sdk, hsdk], { depth: 12, getters: true, maxArrayLength: null });
  expect(left.match(new RegExp(`.*(${alice.address}|cats).*`, "g"))).toBeNull();
});
