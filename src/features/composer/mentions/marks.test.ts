import { expect, test } from "vitest";
import { moveMarks, readMentions, safeName, withMentions } from "./marks";

const ANNA = "50".repeat(34);
const mark = { start: 3, shown: "@Anna", sent: `@${ANNA}:Anna_Petrova` };
const before = "Hi @Anna, come";

test.each([
  ["typed in front", "Hey you, hi @Anna, come", `Hey you, hi ${mark.sent}, come`],
  ["typed behind", "Hi @Anna, come now", `Hi ${mark.sent}, come now`],
  ["cut into", "Hi @Ana, come", "Hi @Ana, come"],
  ["taken away", "Hi, come", "Hi, come"],
  ["replaced as a whole", "@Anna", "@Anna"],
])("a mention when text is %s", (_, after, sent) => {
  expect(withMentions(after, moveMarks([mark], before, after))).toBe(sent);
});

test("a text that was sent shows its mentions by name, and is the same when sent again", () => {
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
  expect(safeName(name, ANNA)).toBe(word);
});
