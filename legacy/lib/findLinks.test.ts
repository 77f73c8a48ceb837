import { expect, test } from "vitest";
import { findAndReplaceLink, findAndReplaceLinkClear, findAndReplaceLinkClearReverse } from "./findLinks";

test("addresses in a text become links, with shortened labels", () => {
  const long = `https://boats.example/${"a".repeat(98)}`;
  expect(findAndReplaceLink(`See ${long} <b>`, true)).toBe(
    `See <a href="${long}" shelllink="_system" donottrust="true">${long.slice(0, 50)}…</a> <b>`,
  );
  expect(findAndReplaceLink("ann@example.com")).toBe(
    `<a href="mailto:ann@example.com" shelllink="_system">ann@example.com</a>`,
  );
  const post = "https://merelin.example/post?s=AbC";
  expect(findAndReplaceLink("merelin://post?s=AbC")).toBe(`<a href="${post}" shelllink="_system">${post}</a>`);
});

test("addresses in a text are replaced by their targets", () => {
  const text = "At example.com/A or ann@example.com, https://merelin.example/Ann";
  expect(findAndReplaceLinkClear(text, (link) => `[${link}]`)).toBe(
    "At [http://example.com/A] or ann@example.com, [https://merelin.example/Ann]",
  );
  expect(findAndReplaceLinkClearReverse(text)).toContain("merelin://Ann");
});
