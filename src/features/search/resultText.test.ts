import { expect, test } from "vitest";
import type { DisplayMessage } from "#entities/chat/types";
import { resultText } from "./resultText";

test("a result shows the match, also if the message's preview does not contain it", () => {
  const hit = (preview: string, message: Partial<DisplayMessage>) =>
    resultText(message as DisplayMessage, preview, "BOAT ");
  expect(hit("The boat", { content: "The boat", type: "text" })).toBe("The boat");
  expect(hit("1.5", { content: "For the boat", type: "transfer" })).toBe("For the boat · 1.5");
  const options = ["Train", "Boat"].map((text, i) => ({ id: `${i}`, text }));
  expect(hit("How?", { type: "poll", pollInfo: { question: "How?", options, votes: {} } } as object)).toBe(
    "Boat · How?",
  );
});
