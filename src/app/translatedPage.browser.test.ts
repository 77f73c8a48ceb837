import { expect, test } from "vitest";
import { createApp, h, ref } from "vue";
import { keepTranslationFresh } from "#app/translatedPage";

test("a text that changes is updated even if the browser has translated the page", async () => {
  keepTranslationFresh();
  const text = ref("See you at six");
  const isEdited = ref(false);
  const root = document.body.appendChild(document.createElement("div"));
  createApp({
    render: () => h("p", [h("b", "Anna: "), isEdited.value ? h("i", "edited ") : null, text.value]),
  }).mount(root);
  const words = () => root.querySelector("p")!.lastChild as Text;
  const translated = ({ data }: Text) =>
    Object.assign(document.createElement("font"), { textContent: data.toUpperCase() });
  const shown = () => expect.poll(() => root.textContent);

  for (const next of ["See you at seven", "Or at eight"]) {
    words().replaceWith(translated(words()));
    text.value = next;
    await shown().toBe(`Anna: ${next}`);
  }
  const late = translated(words());
  text.value = "Not at all";
  await shown().toBe("Anna: Not at all");
  words().before(late);
  words().remove();
  await shown().toBe("Anna: Not at all");
  words().replaceWith(translated(words()));
  await shown().toBe("Anna: NOT AT ALL");
  isEdited.value = true;
  await shown().toBe("Anna: edited NOT AT ALL");
});
