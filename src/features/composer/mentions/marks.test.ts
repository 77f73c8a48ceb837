import { expect, test } from "vitest";
import { moveMarks, readMentions, mentionName, withMentions } from "./marks";

const ANNA = "50".repeat(34);
const mark = { start: 3, shown: "@Anna", sent: `@${ANNA}:Anna_Petrova` };
const before = "Hi @Anna, come";

test.each([
  ["typed before it", "Hey you, hi @Anna, come", `Hey you, hi ${mark.sent}, come`],
  ["typed after it", "Hi @Anna, come now", `Hi ${mark.sent}, come now`],
  ["deleted inside it", "Hi @Ana, come", "Hi @Ana, come"],
  ["deleted with it", "Hi, come", "Hi, come"],
  ["replaced around it", "@Anna", "@Anna"],
])("a mention when text is %s", (_, after, sent) => {
  expect(withMentions(after, moveMarks([mark], before, after))).toBe(sent);
});

test("an edited text shows mentions by name, and is sent unchanged", () => {
  const sent = `${mark.sent} and ${mark.sent}!`;
  const { text, marks } = readMentions(sent, () => "Anna P.");
  expect(text).toBe("@Anna_P and @Anna_P!");
  expect(withMentions(text, marks)).toBe(sent);
});

test.each([
  ["Anna  Petrova!", "Anna_Petrova"],
  ["Елена-2", "Елена2"],
  ["सुनीता देवी", "सुनीता_देवी"],
  ["ශ්‍රී", "ශ්‍රී"],
  ["👩‍🚀 ❤️", "_"],
  ["…", "50505050"],
  ["𝒜".repeat(60), "𝒜".repeat(50)],
])("%s in a mention", (name, word) => {
  expect(mentionName(name, ANNA)).toBe(word);
});
