import { expect, test } from "vitest";
import type { Text } from "./dictionaries";
import { download as enDownload } from "./en/download";
import { en } from "./en/index";
import { translate } from "./index";
import { download as ruDownload } from "./ru/download";
import { ru } from "./ru/index";

const placeholders = (text: Text) => [text].flat().map((form) => [...new Set(form.match(/\{\w+\}/g))].sort().join(" "));

test("both languages have the same texts, each form with the same placeholders", () => {
  const used = (dictionary: Record<string, Text>) =>
    Object.entries(dictionary).map(([key, text]) => [key, ...new Set(placeholders(text))].join(" "));
  expect(used({ ...ru, ...ruDownload })).toEqual(used({ ...en, ...enDownload }));
});

test.each([
  ["en", 1, "1 member"],
  ["en", 21, "21 members"],
  ["ru", 1, "1 участник"],
  ["ru", 22, "22 участника"],
  ["ru", 11, "11 участников"],
])("the plural form depends on the number: %s, %i", (locale, count, text) => {
  expect(translate("chat.members", { count }, locale)).toBe(text);
});

test("a name written from right to left doesn't change the order of the sentence", () => {
  expect(translate("contactList.typingNamed", { name: "Анна" }, "en")).toBe("Анна is typing...");
  expect(translate("contactList.typingNamed", { name: "דנה" }, "en")).toBe("\u2068דנה\u2069 is typing...");
});

test("the quotation marks of a name become inner ones if the text quotes the name", () => {
  const name = "Hike «White nights» “B”";
  expect(translate("chat.noLongerMemberOf", { name }, "ru")).toBe(
    "Вы больше не участник чата «Hike „White nights“ “B”»",
  );
  expect(translate("chat.noLongerMemberOf", { name }, "en")).toContain("“Hike «White nights» ‘B’”");
  expect(translate("contactList.typingNamed", { name }, "en")).toContain(name);
});
