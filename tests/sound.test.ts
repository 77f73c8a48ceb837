/** Voice and video messages on the built page, with a fake camera and microphone. */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { useChromium } from "./chromium";
import { newAccount, newGroup, readSettings, signIn } from "./people";
import { button, openChat } from "./steps";

useChromium();

test("voice and video messages can be recorded, sent and played", async () => {
  const [vera, yuri] = await Promise.all([newAccount("Vera"), newAccount("Yuri")]);
  const [here, there] = await Promise.all([signIn(vera), signIn(yuri)]);
  await newGroup(await readSettings(), "Lake house", vera, yuri);
  for (const page of [here, there]) await openChat(page, "Lake house");
  await button(there, "Accept").click();

  const twoSeconds = here.getByRole("timer").getByText(/0:(0[2-9]|[1-5]\d)/); // or more
  const microphone = button(here, "Record a voice message");
  await microphone.press("Enter");
  await twoSeconds.waitFor();
  await button(here, /^Send$/).click();
  const note = there.getByRole("group", { name: "Voice message" });
  const unplayedMark = note.getByRole("img", { name: "Not played yet" });
  await unplayedMark.waitFor();
  await button(there, /^Play$/).click();
  await unplayedMark.waitFor({ state: "detached" });

  await microphone.click();
  await button(here, "Record a video message").press("Enter");
  await twoSeconds.waitFor();
  await button(here, "Stop and preview").click();
  await button(here, "Discard").waitFor();
  await button(here, /^Send$/).click();
  const video = there.getByRole("group", { name: "Video message" });
  await video.getByRole("button", { name: "Turn on the sound" }).click();
  await video.getByRole("button", { name: "Pause" }).waitFor();
  expect(await note.getByRole("button", { name: "Play" }).count()).toBe(1);

  await here.evaluate(() => Reflect.deleteProperty(window, "AudioContext")); // as in some hardened browsers
  await sleep(1000); // a click right after "Send" would be taken for its second one
  await button(here, "Record a video message").click();
  await microphone.press("Enter");
  await twoSeconds.waitFor();
  await button(here, /^Send$/).click();
  await note.nth(1).waitFor();
});
