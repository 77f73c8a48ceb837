import { expect, test, vi } from "vitest";
import { edjsHTMLCnt } from "./index";

const renderer = edjsHTMLCnt(null)();
const article = (...blocks: [type: string, data: any][]) => ({
  blocks: blocks.map(([type, data]) => ({ type, id: type, data })),
  version: 2,
});

test.each<[type: string, data: object, html: string]>([
  ["header", { text: "A<script>b</script>", level: "2" }, "<h2>Ab</h2>"],
  ["header", { text: "A", level: "2 onclick=x" }, `<div class="article_error">Error:header</div>`],
  [
    "paragraph",
    { text: `<a href="https://a.example/" donottrust="false" onclick="x">a</a>` },
    `<p><a href="https://a.example/" shelllink="_system" donottrust="true">a</a></p>`,
  ],
  [
    "list",
    { style: "ordered", items: ["a", { content: "b", items: ["c"] }, { items: ["lost"] }] },
    `<div class="article_list"><ol><li>a</li><li> b </li><ol><li>c</li></ol></ol></div>`,
  ],
  [
    "image",
    { file: { url: "https://evil.example/a.png" }, caption: `"A"`, stretched: true },
    `<div class="article_image stretched"><img src="" alt="&quot;A&quot;" /><div class="article_image_caption">"A"</div></div>`,
  ],
  ["warning", { title: "A" }, `<div class="article_error">Error:warning</div>`],
  [
    "embed",
    { service: "other" },
    `<div class="unsupportedplayer">Only Youtube and Vimeo Embeds are supported right now.</div>`,
  ],
  ["linkTool", { link: "javascript:run()" }, `<div class="article_error">Error:link</div>`],
  [
    "linkTool",
    { link: "birds.example" },
    `<a href="birds.example" donottrust="true"><div class="article_link_custom"><div class="article_link_custom_content"><div class="article_link_custom_title">Undefined Link</div><div class="article_link_custom_description"></div><div class="article_link_custom_href">birds.example</div></div></div></a>`,
  ],
  ["linkTool", { link: "merelin://post?s=1" }, `<div class="article_this_embed" href="merelin://post?s=1"></div>`],
  ["code", { code: "a < b" }, "<pre><code>a &lt; b</code></pre>"],
])("%s %j", (type, data, html) => {
  expect(renderer.parse(article([type, data]))).toBe(`<div class="article_body">${html}</div>`);
});

test('validate lists block types without a parser, including names like "constructor"', () => {
  const odd = article(["constructor", {}], ["<odd>", {}], ["<odd>", {}], ["delimiter", {}]);
  expect(renderer.parse(odd)).toContain(`Error: The Parser function of type "&lt;odd&gt;" is not defined.`);
  expect(() => renderer.parseStrict(odd)).toThrow("Parser Functions missing for blocks: constructor,<odd>");
  const more = edjsHTMLCnt(null)({ "<odd>": () => "fine" } as never);
  expect(more.parse(article(["<odd>", {}]))).toBe(`<div class="article_body">fine</div>`);
});

test("a damaged block doesn't prevent the others from being rendered", () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const broken = article(["list", null], ["image", null], ["carousel", {}], ["paragraph", { text: "a" }]);
  expect(renderer.parse(broken)).toContain(`<div class="article_error">Error:image</div>`);
  expect(renderer.parse(broken)).toContain("<p>a</p>");
  expect([renderer.words(broken), renderer.getallimages(broken)]).toEqual([1, []]);
});

test("apply changes every text of an article, and nothing else", () => {
  const texts = article(
    ["paragraph", { text: "a", alignment: "left" }],
    ["list", { style: "ordered", items: ["b", { content: "c", items: ["d"] }] }],
    ["image", { file: { url: "e", width: 5 }, stretched: true }],
    ["image", { file: "e" }],
    ["linkTool", { link: "f", meta: { title: "g", description: "h", image: { url: "i" } } }],
    ["carousel", [{ url: "j", caption: "k" }]],
    ["delimiter", { l: "l" }],
  );
  const { blocks, version } = renderer.apply(texts, (text: string, isSingle) => (isSingle ? `${text}!` : `${text}?`));
  expect(version).toBe(2);
  expect(blocks.map(({ data }) => data)).toEqual([
    { text: "a?" },
    { style: "ordered", items: ["b?", { content: "c?", items: ["d?"] }] },
    { file: { url: "e!", width: 5 }, stretched: true },
    { file: "e!" },
    { link: "f!", meta: { title: "g!", description: "h!", image: { url: "i!" } } },
    [{ url: "j!", caption: "k!" }],
    { l: "l" },
  ]);
});

test("an article's plain text, words and pictures can be extracted", () => {
  const mixed = article(
    ["paragraph", { text: "Two <b>words</b> www.boats.example/north" }],
    ["header", { text: "" }],
    ["image", { file: "https://merelin.example/a%20b.png" }],
    ["image", { file: { url: "https://evil.example/a.png" } }],
    ["carousel", [{ url: "https://c.example/?a=1&b=2" }]],
  );
  expect(renderer.text(mixed)).toBe("\n\nTwo words www.boats.example/north ");
  expect(renderer.words(article(["paragraph", { text: "two words" }], ["header", {}]))).toBe(3);
  expect(renderer.getallimages(mixed)).toEqual(["https://merelin.example/a b.png", "https://c.example/?a=1&amp;b=2"]);
});
