import { expect, test, vi } from "vitest";
import { carousel } from "./carousel";

test("the active marker follows the scrolled pictures, and a click on a marker scrolls to its picture", async () => {
  document.body.innerHTML = `<div><div class="row" style="margin: 30px; display: flex; width: 100px; overflow: auto">
    ${'<div class="img" style="flex: 0 0 100px; height: 20px"></div>'.repeat(3)}</div></div>`;
  const element = document.body.firstElementChild as HTMLElement;
  const row = element.querySelector(".row")!;
  const shown = new carousel(element, ".img", ".row");
  const active = () => element.querySelector(".carousel_markers .active")?.getAttribute("index");
  await vi.waitFor(() => expect(active()).toBe("0"));
  row.scrollLeft = 200;
  await vi.waitFor(() => expect(active()).toBe("2"));
  const second = element.querySelector<HTMLElement>('[index="1"]')!;
  second.click();
  await vi.waitFor(() => expect([row.scrollLeft, active()]).toEqual([100, "1"]));
  shown.destroy();
  row.scrollLeft = 0;
  second.click();
  await new Promise((done) => setTimeout(done, 200));
  expect([row.scrollLeft, active()]).toEqual([0, "1"]);
});
