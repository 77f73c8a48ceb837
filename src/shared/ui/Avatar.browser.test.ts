import { expect, test } from "vitest";
import { createApp, h, nextTick, ref } from "vue";
import { settings } from "#shared/config/settings";
import Avatar from "./Avatar.vue";

test("pictures of unsolicited contacts are not loaded from unknown hosts", async () => {
  const place = document.createElement("div");
  const pictures = [
    `${settings.siteImages}face.jpg`,
    "data:image/png;base64,AAAA",
    `https://${settings.matrixHost}/_matrix/media/v3/download/here/group`,
    "https://elsewhere.example/invitation-to-anna.png",
  ];
  const isUnsolicited = ref(false);
  const app = createApp(() => pictures.map((src) => h(Avatar, { src, isUnsolicited: isUnsolicited.value })));
  app.mount(place);
  const shown = () => [...place.querySelectorAll("img")].map(({ src }) => src);
  expect(shown()).toEqual(pictures);
  isUnsolicited.value = true;
  await nextTick();
  expect(shown()).toEqual(pictures.slice(0, 3));
  app.unmount();
});

test("a picture with too many pixels is never shown", async () => {
  const gif = (side: number) => {
    const size = [side & 255, side >> 8];
    const pixel = [0x2c, 0, 0, 0, 0, 1, 0, 1, 0, 0, 2, 2, 0x44, 1, 0, 0x3b];
    const bytes = [...size, ...size, 0x80, 0, 0, 0, 0, 0, 255, 255, 255, ...pixel];
    return `data:image/gif;base64,${btoa(`GIF89a${String.fromCharCode(...bytes)}`)}`;
  };
  const place = document.body.appendChild(document.createElement("div"));
  const app = createApp(() => [200, 12_000].map((side) => h(Avatar, { src: gif(side), name: `${side}` })));
  app.mount(place);
  const pictures = () => [...place.querySelectorAll("img")];
  expect(pictures().map((picture) => getComputedStyle(picture).visibility)).toEqual(["hidden", "hidden"]);
  await expect.poll(() => pictures().map(({ src }) => src)).toEqual([gif(200)]);
  expect(getComputedStyle(pictures()[0]).visibility).toBe("visible");
  app.unmount();
  place.remove();
});

test("the initials show until the picture has loaded, also if it showed before", async () => {
  const src = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>')}`;
  const place = document.body.appendChild(document.createElement("div"));
  const count = ref(1);
  const app = createApp(() => Array.from({ length: count.value }, () => h(Avatar, { src, name: "Anna Berg" })));
  app.mount(place);
  await expect.poll(() => place.textContent).toBe("");
  count.value = 2;
  await nextTick();
  expect(place.textContent).toBe("AB");
  expect(place.innerText.trim()).toBe(""); // hidden at first, since a cached picture with transparent parts would show them
  await expect.poll(() => place.textContent).toBe("");
  // a profile that is read again mounts its picture again, which may fail this time
  place.querySelector("img")!.dispatchEvent(new Event("error"));
  await nextTick();
  expect(place.textContent).toBe("AB");
  app.unmount();
  place.remove();
});
