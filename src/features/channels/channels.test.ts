import { expect, test } from "vitest";
import type { Channel, FeedPost } from "#entities/platform/channels/index";
import { translate } from "#shared/i18n/index";
import { channelPreviewText } from "./channelPreviewText";
import { groupPosts } from "./groupPosts";

const plain: FeedPost = {
  txid: "1",
  type: "share",
  caption: "",
  message: "",
  time: 0,
  height: 0,
  scoreSum: 0,
  scoreCnt: 0,
  comments: 0,
};

test.each<[shown: string, post: Partial<FeedPost>]>([
  ["Title", { caption: "Title", message: "Text" }],
  [`${"x".repeat(80)}...`, { message: "x".repeat(81) }],
  ["x".repeat(80), { message: "x".repeat(80) }],
  ["📷 Photo", { images: ["a.png"], url: "https://video.example" }],
  ["🎬 Video", { url: "https://video.example", type: "video" }],
  ["🔁 Repost", {}],
  ["📝 Post", { type: "article", message: `{"blocks":[]}`, settings: { v: "a" } }],
])("the preview of the newest post is %s", (shown, post) => {
  const channel: Channel = { address: "P", name: "News", avatar: "", lastContent: { ...plain, ...post } };
  expect(channelPreviewText(channel, translate)).toBe(shown);
});

test("existing groups stay the same when posts are added at either end, and are rebuilt when one is missing", () => {
  const posts = [..."edcba"].map((txid) => ({ ...plain, txid }));
  const names = (groups: FeedPost[][]) => groups.map((group) => group.map(({ txid }) => txid).join(""));
  const first = groupPosts(posts.slice(1, 3));
  const both = groupPosts(posts, first);
  expect(names(both)).toEqual(["e", "dc", "ba"]);
  expect(both[1]).toBe(first[0]);
  expect(names(groupPosts(posts.toSpliced(2, 1), both))).toEqual(["edba"]);
  expect(groupPosts([], both)).toEqual([]);
});
