import { expect, test } from "vitest";
import { refuseStrayFiles } from "#app/strayFiles";

test("a file dropped outside of a drop zone doesn't replace the page, but text can be dropped into fields", () => {
  refuseStrayFiles();
  const isRefused = (content: File | string) => {
    const dataTransfer = new DataTransfer();
    if (typeof content === "string") dataTransfer.setData("text/plain", content);
    else dataTransfer.items.add(content);
    return !document.body.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
  };
  expect([isRefused(new File(["a"], "photo.jpg")), isRefused("words")]).toEqual([true, false]);
});
