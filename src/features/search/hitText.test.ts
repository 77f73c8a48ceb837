import { expect, test } from "vitest";
import type { DisplayMessage } from "#entities/chat/types";
import { hitText } from "./hitText";

test("a found message shows the words that were found, also where its preview has others", () => {
  const hit = (preview: string, message: Partial<DisplayMessage>) =>
    hitText(message as DisplayMessage, preview, "BOAT ");
  expect(hit("The boat", { content: "The boat", type: "text" })).toBe("The boat");
  expect(hit("1.5", { content: "For the boat", type: "transfer" })).toBe("For the boat · 1.5");
  const options = ["Train", "Boat"].map((text, i) => ({ id: `${i}`, text }));
  expect(hit("How?", { type: "poll", pollInfo: { question: "How?", options, votes: {} } } as object)).toBe(
    "Boat · How?",
  );
});
