import { expect, test } from "vitest";
import { refuseStrayFiles } from "#app/strayFiles";

test("a file that nobody takes does not replace the page, and a dropped text still reaches its field", () => {
  refuseStrayFiles();
  const isRefused = (content: File | string) => {
    const dataTransfer = new DataTransfer();
    if (typeof content === "string") dataTransfer.setData("text/plain", content);
    else dataTransfer.items.add(content);
    return !document.body.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
  };
  expect([isRefused(new File(["a"], "photo.jpg")), isRefused("words")]).toEqual([true, false]);
});
