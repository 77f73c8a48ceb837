import { createPinia } from "pinia";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { createApp, h, shallowRef, type App } from "vue";
import { announceAccountChange } from "#entities/platform/accountChange";
import { useDraftsOf } from "#entities/chat/drafts/index";
import { useChatStore } from "#entities/chat/store/index";
import { legacyAppConfig } from "#entities/platform/index";
import * as platform from "#entities/platform/posts/index";
import { useUserStore } from "#entities/platform/profiles/index";
import { hexEncodeName } from "#entities/platform/hexName";
import { useToast } from "#shared/lib/page/toast";
import PostCard from "./PostCard.vue";

vi.mock("#entities/platform/posts/index", async (importOriginal) => {
  const listeners = new Set<(event: unknown) => void>();
  return {
    ...(await importOriginal<object>()),
    getCachedPost: vi.fn(),
    loadPost: vi.fn(),
    verifyPost: vi.fn(async () => undefined),
    loadMyPostScore: vi.fn(async () => null),
    loadPostComments: vi.fn(async () => []),
    pendingRating: vi.fn(() => null),
    pendingComments: vi.fn(() => []),
    submitUpvote: vi.fn(async () => true),
    submitComment: vi.fn(),
    onPostAction: (listener: (event: unknown) => void) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    notify: (event: unknown) => listeners.forEach((listener) => listener(event)),
  };
});
const { notify } = platform as unknown as { notify(event: Partial<platform.PostActionEvent>): void };

const TXID = "a".repeat(64);
const plain: platform.Post = {
  txid: TXID,
  address: "PAnnaAnnaAnnaAnnaAnnaAnnaAnnaAnnas",
  caption: "Boats",
  message: "All are back",
  url: "",
  images: [],
  tags: [],
  settings: {},
  time: 1_700_000_000,
  scoreSum: 10,
  scoreCnt: 3,
};

let app: App;
function show(post: Partial<platform.Post> = {}): void {
  vi.mocked(platform.getCachedPost).mockReturnValue({ ...plain, ...post });
  mount();
}
function mount(): void {
  app = createApp(() => h(PostCard, { txid: TXID }));
  app.use(createPinia());
  app.mount(document.querySelector("main")!);
}

function signIn(address: string): void {
  legacyAppConfig.user.address.value = address;
  useDraftsOf(address);
}

beforeEach(() => {
  vi.clearAllMocks();
  localStorage.clear();
  signIn("PMe");
  document.body.replaceChildren(document.createElement("main"));
});
afterEach(() => {
  app.unmount();
  announceAccountChange(null);
  useToast().close();
});

const star = (name: string) => page.getByRole("button", { name: `${name} / 5` });
const rated = (label: string) => page.getByRole("img", { name: label });

test("a rating shows at once, and is reverted when it is rejected", async () => {
  show();
  await star("4").click();
  await expect.element(rated("4 / 5")).toHaveTextContent("3.5");
  expect(platform.submitUpvote).toHaveBeenCalledExactlyOnceWith(TXID, 4);
  notify({ kind: "upvoteShare", txid: TXID, status: "rejected", code: "actions_noinputs" });
  await expect.element(star("4")).toBeVisible();
  expect(page.getByRole("article").element()).toHaveTextContent("3.3");
  expect(useToast().message.value).toBe("Insufficient balance");
});

test("a rating that was sent before a reload counts once it is mined", async () => {
  show();
  await expect.element(star("4")).toBeVisible();
  notify({ kind: "upvoteShare", txid: TXID, status: "completed", value: 4 });
  await expect.element(rated("4 / 5")).toHaveTextContent("3.5");
});

test("arrow keys move between the stars, and only Enter rates", async () => {
  show();
  star("1").element().focus();
  await userEvent.keyboard("{ArrowRight}{ArrowRight}");
  expect(platform.submitUpvote).not.toHaveBeenCalled();
  await userEvent.keyboard("{Enter}");
  expect(platform.submitUpvote).toHaveBeenCalledExactlyOnceWith(TXID, 3);
});

test("users can't rate their own posts", async () => {
  show();
  await expect.element(star("1")).toBeVisible();
  useChatStore().accountAddress = plain.address;
  await expect.element(star("1")).not.toBeInTheDocument();
  expect(rated("3.3 / 5").elements()).toHaveLength(1);
});

test("ratings belong to the account", async () => {
  show();
  await star("4").click();
  app.unmount();
  announceAccountChange("PBoris");
  show();
  await expect.element(star("4")).toBeVisible();
});

test("closing the page asks first until a rating is in the queue", async () => {
  const queueing = Promise.withResolvers<boolean>();
  vi.mocked(platform.submitUpvote).mockReturnValueOnce(queueing.promise);
  const leave = () => dispatchEvent(new Event("beforeunload", { cancelable: true }));
  show();
  await star("4").click();
  expect(leave()).toBe(false);
  queueing.resolve(true);
  await expect.poll(leave).toBe(true);
});

const open = page.getByRole("button", { name: "Open" });
const field = page.getByRole("textbox");
const comment = { kind: "comment", txid: TXID, message: "Mine is the white one" } as const;

test.each([
  ["opened", () => open.click()],
  ["rated", () => notify({ kind: "upvoteShare", txid: TXID, status: "rejected", code: "actions_rated" })],
])("a rating from another device shows when the post is %s", async (_when, touch) => {
  vi.mocked(platform.loadMyPostScore).mockResolvedValueOnce(null).mockResolvedValueOnce({ value: 2 });
  show();
  await expect.element(star("4")).toBeVisible();
  await expect.poll(() => platform.loadMyPostScore).toHaveBeenCalledOnce();
  await touch();
  await expect.element(rated("2 / 5").first()).toBeVisible();
  expect(platform.loadMyPostScore).toHaveBeenLastCalledWith(TXID, true);
});

test("a second rating from this device does not change the numbers", async () => {
  const ownRating = Promise.withResolvers<{ value: number }>();
  vi.mocked(platform.loadMyPostScore).mockResolvedValueOnce(null).mockReturnValueOnce(ownRating.promise);
  show();
  await open.click();
  await star("4").last().click();
  ownRating.resolve({ value: 2 });
  await ownRating.promise;
  notify({ kind: "upvoteShare", txid: TXID, status: "rejected", code: "actions_rated" });
  await expect.element(rated("2 / 5").first()).toBeVisible();
  expect(rated("3 ratings").elements()).not.toHaveLength(0);
  expect(useToast().message.value).toBe("You have already rated this post");
});

test("a rejected comment returns to the field, also if the post was closed meanwhile", async () => {
  show();
  vi.mocked(platform.submitComment).mockResolvedValueOnce(true);
  await open.click();
  await field.fill(comment.message);
  await userEvent.keyboard("{Enter}");
  notify({ ...comment, status: "sent" });
  await expect.element(field).toHaveValue("");
  await page.getByRole("button", { name: "Close" }).click();
  notify({ ...comment, status: "rejected" });
  await open.click();
  await expect.element(field).toHaveValue(comment.message);
  await field.fill("Mine is green");
  notify({ ...comment, status: "rejected" }); // reported again by a block or another tab
  await expect.element(field).toHaveValue("Mine is green");
});

test("an unsent comment survives a reload, shows once, and belongs to its account", async () => {
  const queueing = Promise.withResolvers<boolean>();
  vi.mocked(platform.submitComment).mockReturnValueOnce(queueing.promise);
  const shown = page.getByText(comment.message);
  const keptTexts = () => Object.values(localStorage);
  show();
  await open.click();
  await field.fill(comment.message);
  await userEvent.keyboard("{Enter}");
  await page.getByRole("button", { name: "Close" }).click();
  await open.click();
  await expect.element(shown).toBeVisible();
  await expect.element(field).toHaveAttribute("readonly");
  await expect.element(field).toHaveValue("");
  expect(keptTexts()).toContain(comment.message);

  app.unmount();
  signIn("PBoris");
  show();
  await open.click();
  await expect.element(field).not.toHaveAttribute("readonly");
  await expect.element(field).toHaveValue("");
  expect(shown.elements()).toHaveLength(0);

  app.unmount();
  signIn("PMe");
  show();
  await open.click();
  const details = { id: "temp-1", postid: TXID, parentid: "", answerid: "", address: "PMe", time: 1 };
  const queued = { ...details, message: comment.message, scoreUp: 0, scoreDown: 0 };
  vi.mocked(platform.pendingComments).mockReturnValue([queued]);
  notify({ ...comment, status: "sent" });
  await expect.element(shown).toBeVisible();
  expect(keptTexts()).not.toContain(comment.message);
  queueing.resolve(true);
  await expect.element(field).not.toHaveAttribute("readonly");
  await expect.element(field).toHaveValue("");
  expect(shown.elements()).toHaveLength(1);
  vi.mocked(platform.pendingComments).mockReturnValue([]);
});

test("a late response to an earlier request does not remove a new comment", async () => {
  show();
  const late = Promise.withResolvers<platform.PostComment[]>();
  vi.mocked(platform.loadPostComments).mockReturnValueOnce(late.promise);
  await page.getByRole("button", { name: "Open" }).click();
  const mine = { id: "1", postid: TXID, parentid: "", answerid: "", address: "PMe", time: 1, scoreUp: 0, scoreDown: 0 };
  vi.mocked(platform.loadPostComments).mockResolvedValueOnce([{ ...mine, message: "Mine is the white one" }]);
  notify({ kind: "comment", txid: TXID, status: "completed" });
  await expect.element(page.getByText("Mine is the white one")).toBeVisible();
  late.resolve([]);
  await late.promise;
  await new Promise((resolve) => setTimeout(resolve));
  expect(page.getByText("Mine is the white one").elements()).toHaveLength(1);
});

test("pictures of strangers are not loaded in comments, since their host would see the reader", async () => {
  const people = { Friend: "PFriendFriendFriendFriendFriendFrs", Nobody: "PNobodyNobodyNobodyNobodyNobodyNos" };
  const comment = { postid: TXID, parentid: "", answerid: "", time: 1, scoreUp: 0, scoreDown: 0, message: "Well said" };
  const comments = Object.values(people).map((address) => ({ ...comment, id: address, address }));
  vi.mocked(platform.loadPostComments).mockResolvedValueOnce(comments);
  show();
  const image = `${location.origin}/kavro-icon.png`;
  for (const [name, address] of Object.entries(people))
    useUserStore().setUser(address, { address, name, image, about: "", site: "", language: "" });
  const room = { id: "!a:b.c", name: "", isGroup: false, unreadCount: 0, updatedAt: 0, membership: "join" as const };
  useChatStore().sortedRooms = [{ ...room, members: [hexEncodeName(people.Friend)] }];
  await page.getByRole("button", { name: "Open" }).click();
  const faceOf = (name: string) => page.getByRole("img", { name }).element().querySelector("img")?.src;
  await expect.poll(() => faceOf("Friend")).toBe(image);
  expect(faceOf("Nobody")).toBeUndefined();
});

test("a malicious post can't run scripts or send requests", async () => {
  const evil = `<img src="https://evil.example/a.png" onerror="ran = 1"><script>ran = 1</script>`;
  show({
    caption: evil,
    message: evil,
    url: "javascript:ran = 1",
    tags: [evil],
  });
  await page.getByRole("button", { name: "Open" }).click();
  await expect.element(page.getByRole("dialog").getByRole("heading", { name: evil })).toBeVisible();
  expect(document.querySelectorAll("script:not(head *), [href^=javascript], [onerror], [src*=evil]")).toHaveLength(0);
  expect("ran" in globalThis).toBe(false);
  const called = performance.getEntriesByType("resource").filter(({ name }) => name.includes("evil.example"));
  expect(called).toEqual([]);
});

test("two posts that repost each other are shown once each", async () => {
  const reposting = (txid: string, other: string) => ({ ...plain, txid, repost: other });
  const [one, two] = [TXID, "b".repeat(64)];
  vi.mocked(platform.getCachedPost).mockImplementation((txid) => reposting(txid, txid === one ? two : one));
  mount();
  await expect.element(page.getByRole("link", { name: "Open in Merelin" })).toBeVisible();
  expect(page.getByRole("article").elements()).toHaveLength(2);
});

test("an opened post shows its repost, and closes for choosing a chat or opening a profile", async () => {
  const garden = { ...plain, txid: "b".repeat(64), address: "PBorisBorisBorisBorisBorisBorisBori", caption: "Herbs" };
  vi.mocked(platform.getCachedPost).mockImplementation((txid) =>
    txid === TXID ? { ...plain, repost: garden.txid } : garden,
  );
  mount();
  const opened = page.getByRole("dialog");
  const openRepost = async () => {
    await page.getByRole("button", { name: "Open" }).last().click();
    await opened.getByRole("button", { name: "Open" }).click();
  };
  await openRepost();
  await opened.last().getByRole("button", { name: "Share" }).click();
  await expect.element(opened).not.toBeInTheDocument();
  useChatStore().pendingForwarding = null;

  await openRepost();
  const openedPerson = new Promise((resolve) => {
    document.querySelector("main")!.onclick = ({ target }) => resolve((target as HTMLElement).dataset.person);
  });
  await opened
    .last()
    .getByRole("button", { name: /^PBoris/ })
    .click();
  expect(await openedPerson).toBe(garden.address);
  await expect.element(opened).not.toBeInTheDocument();
});

test("loading a post can be retried", async () => {
  vi.mocked(platform.getCachedPost).mockReturnValue(null);
  vi.mocked(platform.loadPost).mockRejectedValueOnce(new Error("offline")).mockResolvedValueOnce(plain);
  mount();
  await page.getByRole("button", { name: "Retry" }).click();
  await expect.element(page.getByText("All are back")).toBeVisible();
});

test("an edited post shows the new text, and comments refer to it", async () => {
  const post = shallowRef(plain);
  vi.mocked(platform.getCachedPost).mockImplementation(() => post.value);
  mount();
  await expect.element(page.getByText("All are back")).toBeVisible();
  await open.click();
  post.value = { ...plain, message: "One is missing" };
  notify({ kind: "upvoteShare", txid: TXID, status: "rejected", code: "post_changed" });
  await expect.element(page.getByText("One is missing").last()).toBeVisible();
  await field.fill(comment.message);
  await userEvent.keyboard("{Enter}");
  expect(platform.submitComment).toHaveBeenCalledWith(TXID, comment.message, "", post.value);
});

test("a post that only one server claims to have is removed", async () => {
  const comparing = Promise.withResolvers<null>();
  vi.mocked(platform.verifyPost).mockReturnValueOnce(comparing.promise);
  show();
  await expect.element(page.getByText("All are back")).toBeVisible();
  comparing.resolve(null);
  await expect.element(page.getByText("Post not found")).toBeVisible();
  expect(page.getByText("All are back").query()).toBeNull();
});
