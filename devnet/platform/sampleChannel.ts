/** Creates a channel with a post of every kind, including one with malicious content. */
import { drawPicture } from "./picture.ts";
import type { PlatformControls } from "./controls.ts";

interface Draft {
  kind?: string;
  title?: string;
  /** The text of an article is an object. */
  text?: string | object;
  url?: string;
  images?: string[];
  tags?: string[];
  repost?: string;
}

export function writePost(platform: PlatformControls, author: string, draft: Draft, time?: number): string {
  const { kind = "share", title = "", text = "", url = "", images = [], tags = [], repost = "" } = draft;
  const texts = { c: title, m: text, u: url, t: tags, i: images, l: "en" };
  const settings = { v: typeof text === "object" ? "a" : "p", f: "0" };
  return platform.publish(author, kind, { ...texts, p: {}, s: settings, txidEdit: "", txidRepost: repost }, time);
}

const block = (type: string, data: object) => ({ type, data });

const article = (picture: string) => ({
  blocks: [
    block("header", { text: "A balcony is enough", level: 2 }),
    block("paragraph", { text: "Herbs want <b>light</b>, a little <i>neglect</i> and a pot with a hole." }),
    block("list", { style: "ordered", items: ["Fill the pot", "Sow thinly", "Wait, and <mark>don't drown it</mark>"] }),
    block("quote", { text: "Basil dies of love.", caption: "a neighbour" }),
    block("image", { file: { url: picture }, caption: "The light at six in the morning" }),
    block("code", { code: "if (soil.isDry) water(pot, { litres: 0.2 });" }),
    block("delimiter", {}),
    block("linkTool", { link: "https://example.com/herbs", meta: { title: "More about herbs" } }),
  ],
});

/** Tries to run scripts, to load pictures that report the reader, and to cover the page. The messenger must prevent all of it. */
const hostile = {
  blocks: [
    block("paragraph", { text: "<script>document.title = 'taken'</script>Nothing to see here." }),
    block("paragraph", { text: `<img src="https://evil.example/x.png" onerror="document.title = 'taken'">` }),
    block("paragraph", { text: `<a href="javascript:document.title='taken'">Free coins</a>` }),
    block("paragraph", { text: `<span class="modal" style="position:fixed;inset:0;z-index:9999">Covers all</span>` }),
    block("image", { file: { url: "https://evil.example/reader.png" }, caption: "Who reads this?" }),
  ],
};

/** Returns the channel's address. */
export function createSampleChannel(platform: PlatformControls): string {
  const author = platform.createAccount({ name: "Odds and Ends", about: "A post of every kind" }).address;
  const guest = platform.createAccount({ name: "Balcony Garden", about: "Herbs in small pots" }).address;
  const now = Math.floor(Date.now() / 1000);
  let hoursAgo = 60;
  const write = (draft: Draft, by = author) => writePost(platform, by, draft, now - (hoursAgo -= 5) * 3600);

  const dawn = platform.hostPicture(drawPicture(480, 300, [38, 58, 102], [244, 178, 120]));
  const field = platform.hostPicture(drawPicture(300, 480, [150, 200, 230], [96, 140, 70]));
  write({ title: "Nothing to see here", text: hostile, url: "peertube://evil.example/0a1b2c3d" });
  const gone = write({ text: "Gone tomorrow." }, guest);
  write({ repost: gone });
  write({ images: [field] });
  write({
    title: "Dawn over the roofs",
    text: "Two pictures of one morning.",
    images: [dawn, field],
    tags: ["morning"],
  });
  write({ kind: "video", title: "A film", url: "https://www.youtube.com/watch?v=aqz-KE-bpKQ", tags: ["film"] });
  write({ kind: "video", url: "peertube://videos.example/9c9de5e8-0a1e-484a-b099-e80766180a6d" });
  const herbs = write(
    { kind: "article", title: "Herbs without a garden", text: article(dawn), tags: ["garden"] },
    guest,
  );
  write({ repost: herbs });
  write({ title: "Worth a read", text: "I killed three plants before I found this.", repost: herbs });
  platform.mine();
  platform.publish(guest, "contentDelete", { txidEdit: gone });
  platform.mine();
  return author;
}
