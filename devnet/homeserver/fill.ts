/** Fills a room with many messages, to test long chats. */
import { encodePng } from "../png.ts";
import { memberContent } from "./accounts.ts";
import { createRoom } from "./createRoom.ts";
import { storeMedia } from "./media.ts";
import type { Content, Room } from "./room.ts";
import type { Call } from "./routing.ts";
import { send } from "./send.ts";
import type { Store } from "./store.ts";

const DAY = 86_400_000;
const DAYS = 6;

const sentences =
  `Good morning! The kettle is on. Did you see the fog over the river? I left the key under the blue pot.
Давай завтра в семь, у фонтана. Nobody knows why, but it works. That makes 24.50 for each of us. Ладно, договорились.
We took the wrong train and ended up in a village with one street, two bakeries and a dog that followed us to the lake.
Посмотри на https://example.org/maps, там есть тропа. Yes. No. Perhaps on Thursday? The recipe says twenty minutes, my oven says forty.
Кто-нибудь забрал посылку? I'll bring the long cable and the small lamp. Ha! Call me when you are up.`
    .split(/(?<=[.!?]) |\n/)
    .filter(Boolean);

/** Pseudo-random numbers, the same in each run. */
const createRandom =
  (seed = 7) =>
  () =>
    (seed = (seed * 48_271) % 2_147_483_647) / 2_147_483_647;

const pictureSizes = [
  [1200, 800],
  [600, 900],
  [320, 320],
  [1600, 500],
];

function drawStripe(width: number, height: number, n: number): Buffer {
  const lines = Array.from({ length: height }, (_, y) =>
    Buffer.alloc(Math.ceil(width / 8), y > height / 3 && y < height / 2 ? 255 : 0),
  );
  return encodePng(width, lines, Buffer.from([(n * 47) % 200, (n * 89) % 200, 120, 230, 220, 200]));
}

function picture(store: Store, n: number): Content {
  const [w, h] = pictureSizes[n % pictureSizes.length];
  const bytes = drawStripe(w, h, n);
  const mimetype = "image/png";
  const url = storeMedia(store, bytes, mimetype, `${n}.png`);
  const size = n % 2 ? { w, h } : {}; // not every client sends the size
  return { msgtype: "m.image", body: `${n}.png`, url, info: { mimetype, size: bytes.length, url, ...size } };
}

function findPerson(store: Store, name: string): string {
  const found = [...store.users.values()].find(({ id, displayname }) => id === name || displayname === name);
  if (!found) throw new Error(`nobody called ${name} has signed in yet`);
  return found.id;
}

/** Creates a group that is several days old. */
function newGroup(store: Store, name: string, members: string[]): Room {
  const [creator, ...invite] = members;
  // every member must be able to publish keys
  const body = { name, invite, power_level_content_override: { events: { "m.room.encryption": 0 } } };
  const session = { userId: creator, deviceId: "" };
  const room = store.rooms.get(createRoom({ store, session, body } as unknown as Call).room_id)!;
  for (const id of invite) {
    const content = memberContent(store.users.get(id), "join");
    send(store, room, { type: "m.room.member", sender: id, state_key: id, content });
  }
  for (const event of room.events) event.origin_server_ts -= DAYS * DAY;
  return room;
}

export function fill(store: Store, roomName: string, senders: string[], count: number): string {
  const people = senders.map((name) => findPerson(store, name));
  const known = store.rooms.get(roomName);
  const room = known ?? newGroup(store, roomName, people);
  const random = createRandom();
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)];
  // messages in an existing room get the present time: clients that show the room would take older ones for history
  const start = Math.max(room.events.at(-1)!.origin_server_ts, known ? Date.now() - count - 1 : 0);
  const step = (Date.now() - start) / (count + 1);
  const sent: { id: string; sender: string }[] = [];
  let sender = people[0];

  for (let n = 1; n <= count; n++) {
    const sendAt = (content: Content) => {
      const event = send(store, room, { type: "m.room.message", sender, content });
      event.origin_server_ts = Math.floor(start + n * step);
      return event.event_id;
    };
    if (random() < 0.4) sender = pick(people);
    const length = random() < 0.03 ? 40 : Math.ceil(random() ** 3 * 6);
    const body = `${n}. ${Array.from({ length }, () => pick(sentences)).join(" ")}`;
    const quoted = n % 11 === 0 && sent.at(-Math.ceil(random() * 60));
    const reply = quoted ? { "m.relates_to": { "m.in_reply_to": { event_id: quoted.id } } } : {};
    const id = sendAt(n % 17 === 0 ? picture(store, n) : { msgtype: "m.text", body, ...reply });
    sent.push({ id, sender });
    if (n % 23 === 0 && n % 17) {
      const edited = { msgtype: "m.text", body: `${body} And one more thing.` };
      sendAt({ ...edited, "m.new_content": edited, "m.relates_to": { rel_type: "m.replace", event_id: id } });
    }
  }
  return room.id;
}
