import { beforeEach, expect, test, vi } from "vitest";
import { bgImages, bgImagesCl, bgImagesClApplyTemplate, imagesLoadedCache, imagesLoadingCache } from "./pictures";

/** Creates a new picture, so that each test has a URL that isn't cached. */
function picture(name: string): string {
  const dot = `<svg xmlns="http://www.w3.org/2000/svg" width="2" height="2"><title>${name}</title></svg>`;
  return URL.createObjectURL(new Blob([dot], { type: "image/svg+xml" }));
}
function show(...addresses: string[]): HTMLElement[] {
  const elements = addresses.map((address) => {
    const element = document.createElement("div");
    element.setAttribute("image", address);
    return element;
  });
  document.body.replaceChildren(...elements);
  return elements;
}
const loads = vi.spyOn(HTMLImageElement.prototype, "decode");
beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  loads.mockClear();
});

test("a picture is loaded once for all elements, and then used in templates", async () => {
  const address = picture("one");
  const elements = show(address, address, "*", address);
  const clbk = vi.fn();
  const loaded = bgImagesCl(document.body, { clbk });
  expect(Object.keys(imagesLoadingCache)).toEqual([address]);
  await loaded;
  expect([imagesLoadedCache[address], Object.keys(imagesLoadingCache)]).toEqual([address, []]);
  expect([loads.mock.calls.length, clbk.mock.calls.length]).toEqual([1, 1]);
  const images = elements.map(({ style }) => style.backgroundImage);
  expect(images).toEqual([`url("${address}")`, `url("${address}")`, "", `url("${address}")`]);
  expect(elements.every((element) => element.getAttribute("imageloaded") === "true")).toBe(true);
  document.body.innerHTML = `<p ${bgImagesClApplyTemplate(address)}></p><p ${bgImagesClApplyTemplate("")}></p>`;
  const [known, none] = document.querySelectorAll("p");
  expect([known.style.backgroundImage, none.getAttribute("image")]).toEqual([`url("${address}")`, "*"]);
});

test("bgImages passes only the pictures that were loaded", async () => {
  const elements = show(picture("seen"), "*");
  const clbk = vi.fn();
  await bgImages(document.body, { clbk });
  expect(clbk).toHaveBeenCalledExactlyOnceWith({ elements, images: [expect.objectContaining({ naturalWidth: 2 })] });
});

test("a picture that failed to load is requested again when the device is online", async () => {
  const address = "/missing/picture.png";
  for (const count of [1, 1]) {
    const [element] = show(address);
    await bgImagesCl(document.body);
    expect([loads.mock.calls.length, element.getAttribute("image")]).toEqual([count, "*"]);
  }
  dispatchEvent(new Event("online"));
  show(address);
  await bgImagesCl(document.body);
  expect(loads).toHaveBeenCalledTimes(2);
});

test("a URL can't add anything to the style", async () => {
  const address = `${picture("two")}#");position:fixed;inset:0;x:url("`;
  const [element] = show(address);
  await bgImagesCl(document.body);
  expect(element.style.backgroundImage).toContain("%22%29;position");
  document.body.innerHTML = `<p ${bgImagesClApplyTemplate(address)}></p>`;
  expect(document.querySelector("p")!.style.position).toBe("");
});

test("if animations are disabled, a GIF's first frame is shown", async () => {
  vi.stubGlobal("app", { disablegif: () => true });
  const [element] = show(`${picture("three")}#.gif`);
  await bgImagesCl(document.body);
  expect(element.style.backgroundImage).toMatch(/^url\("data:image\/jpeg;base64,/);
  vi.unstubAllGlobals();
});

test.each(["shorts", "embed"])("the preview picture is shown for a video URL with /%s", (path) => {
  const markup = bgImagesClApplyTemplate(`https://www.youtube.com/${path}/dQw4w9WgXcQ?rel=0`);
  expect(markup).toMatch(/^image="https:\/\/[^/]+\/vi\/dQw4w9WgXcQ\/\w+\.jpg"$/);
});
