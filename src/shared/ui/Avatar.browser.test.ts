import { expect, test } from "vitest";
import { createApp, h, nextTick } from "vue";
import { settings } from "#shared/config/settings";
import Avatar from "./Avatar.vue";

test("pictures come from the network's own servers only: no other learns who was shown one", async () => {
  const place = document.createElement("div");
  const pictures = [
    `${settings.siteImages}face.jpg`,
    "data:image/png;base64,AAAA",
    `https://${settings.matrixHost}/_matrix/media/v3/download/here/group`,
    "https://elsewhere.example/invitation-to-anna.png",
  ];
  const app = createApp(() => pictures.map((src) => h(Avatar, { src })));
  app.mount(place);
  await nextTick();
  expect([...place.querySelectorAll("img")].map(({ src }) => src)).toEqual(pictures.slice(0, 3));
  app.unmount();
});
