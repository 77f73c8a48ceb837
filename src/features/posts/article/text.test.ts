import { expect, test } from "vitest";
import { parseArticle } from "./document";
import { articlePreviewText, articleText, truncateText } from "./text";

const article = (...blocks: object[]) => JSON.stringify({ blocks });

test("an article is converted to plain text", () => {
  const message = article(
    { type: "header", data: { text: "<script>if (a<b) run()</script >One &amp;lt; <b>two</b>", level: 1 } },
    { type: "paragraph", data: { text: "line<br>line" } },
    { type: "list", data: { style: "ordered", items: ["a", "", "c"] } },
    { type: "list", data: { items: [{ content: "outer", items: [{ content: "inner" }] }, 5] } },
    { type: "quote", data: { text: "said", caption: "who" } },
    { type: "quote", data: { caption: "nobody" } },
    { type: "image", data: { file: { url: "https://a.example/b" }, caption: "a boat" } },
    { type: "linkTool", data: { link: "https://a.example/" } },
    { type: "unheard-of", data: { text: "x" } },
    { type: "paragraph" },
  );
  const lines = ["One &lt; two", "line", "line", "1. a", "3. c", "• outer", "• inner", "«said» — who", "a boat"];
  expect(articleText(message).split("\n")).toEqual([...lines, "https://a.example/"]);
  expect(articlePreviewText(message, 5)).toBe("One &...");
});

test.each([
  ["a bare line break", `{"blocks":[{"type":"paragraph","data":{"text":"one\ntwo"}}]}`, "one\ntwo"],
  ["bare quotes", `{"blocks":[{"type":"paragraph","data":{"text":"so "he" said \\"no\\""}}]}`, 'so "he" said "no"'],
])("an article with %s in its JSON is repaired", (_, message, text) => {
  expect(articleText(message)).toBe(text);
});

test("a text full of unclosed tags is processed quickly", () => {
  for (const tag of ["<", "<br", "<script>"]) {
    const text = tag.repeat(1_000_000);
    expect(articlePreviewText(article({ type: "paragraph", data: { text } }), 9).length).toBeLessThan(13);
  }
});

test("other texts are unchanged", () => {
  for (const text of ["", "words", "{words}", '{"blocks":5}', "{} <b>"]) {
    expect(parseArticle(text)).toBeUndefined();
    expect(articleText(text)).toBe(text);
  }
  expect(truncateText("😀".repeat(200), 200)).toHaveLength(400);
  expect(truncateText("😀".repeat(201), 200)).toBe(`${"😀".repeat(200)}...`);
});
