import { expect, test } from "vitest";
import { createApp, h, ref } from "vue";
import { keepTranslationFresh } from "./translatedPage";

test("what changes on a page that the browser has translated shows its new words", async () => {
  keepTranslationFresh();
  const text = ref("See you at six");
  const root = document.body.appendChild(document.createElement("div"));
  createApp({ render: () => h("p", [h("b", "Anna: "), text.value]) }).mount(root);
  const translate = () => {
    const words = root.querySelector("p")!.lastChild as Text;
    const translated = document.createElement("font");
    translated.textContent = words.data.toUpperCase();
    words.replaceWith(translated);
  };
  for (const words of ["See you at seven", "Or at eight"]) {
    translate();
    text.value = words;
    await expect.poll(() => root.textContent).toBe(`Anna: ${words}`);
  }
});
