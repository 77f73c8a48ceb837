import { afterEach, beforeEach, expect, test } from "vitest";
import { startHomeserver, type HomeserverHandle } from "../index.ts";
import { newPerson, say, signIn } from "./people.ts";

let home: HomeserverHandle;
beforeEach(async () => void (home = await startHomeserver()));
afterEach(() => home.close());

test("each phone of a user gets push notifications until it signs out", async () => {
  const { controls, urls } = home;
  const anna = await newPerson(urls.main, "anna");
  const ben = await newPerson(urls.main, "ben");
  const bensOther = await signIn(urls.main, ben.getUserIdLocalpart()!, "OTHER");
  const { room_id } = await anna.createRoom({ invite: [ben.getUserId()!] });
  await ben.joinRoom(room_id);
  const pusher = {
    kind: "http",
    app_id: "app",
    app_display_name: "App",
    device_display_name: "Phone",
    lang: "en",
    data: { url: `${urls.main}/_matrix/push/v1/notify` },
  };
  await ben.setPusher({ ...pusher, pushkey: "one" });
  await bensOther.setPusher({ ...pusher, pushkey: "two" });

  const event_id = await say(anna, room_id, "hello", "1");
  const push = {
    room_id,
    event_id,
    sender: anna.getUserId(),
    sender_display_name: anna.getUserIdLocalpart(),
    msg_type: "m.room.message",
    content_msgtype: "m.text",
  };
  for (const key of ["one", "two"]) await expect.poll(() => controls.takePushes(key)).toEqual([push]);

  await bensOther.logout();
  expect((await ben.getPushers()).pushers).toMatchObject([{ ...pusher, pushkey: "one" }]);
  await say(anna, room_id, "still there?", "2");
  await expect.poll(() => controls.takePushes("one").length).toBe(1);
  expect(controls.takePushes("two")).toEqual([]);
});
