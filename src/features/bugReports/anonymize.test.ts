import { expect, test } from "vitest";
import { anonymize } from "./anonymize";

const person = "5045316e6f4d6a4c7a4a6b4d4b3773357a67";
const address = "PQfXa9wLmNbcRtYuZkHgFdSeWqVxTjBnKM";

test.each([
  [
    `MatrixError: [403] You cannot kick user @${person}:matrix.example. (https://matrix.example/_matrix/client/v3/rooms/!abc:matrix.example/kick)`,
    "MatrixError: [403] You cannot kick user …. (https://matrix.example/…",
  ],
  ["PUT /rooms/%21abc%3Amatrix.example/send/m.room.message/7 failed", "PUT /rooms/…/send/m.room.message/7 failed"],
  ["Unknown event $Rqnc-F-dvnEYJTyHq_iKxU2bZ1CI92-kuZq3a5lr5Zg in #family:matrix.example:8448", "Unknown event … in …"],
  ["Unknown room !Rqnc-F-dvnEYJTyHq_iKxU2bZ1CI92-kuZq3a5lr5Zg", "Unknown room …"],
  [`No keys of ${address}, ${person}`, "No keys of …, …"],
  ["Token syt_UFFmWGE5d0xtTmJj_cRtYuZkHgFdSeWqVxTjB_1a2b3c refused", "Token … refused"],
  ["blob:https://chat.example/0b7c8a58-1f5e is gone", "blob:https://chat.example/… is gone"],
  ["https://ann:secret@files.example?key=1, wss://10.1.2.3:8099/ws", "https://files.example/… wss://…:8099/…"],
  ["connect ECONNREFUSED 192.168.0.17:443", "connect ECONNREFUSED …:443"],
  ["from fe80::1ff:fe23:4567:890a or 2001:db8:0:0:1:0:0:1", "from … or …"],
  ["TypeError: Failed to fetch at 12:30:15, std::bad_alloc", "TypeError: Failed to fetch at 12:30:15, std::bad_alloc"],
  ["Mozilla/5.0 (X11; Linux x86_64) Chrome/156.0.0.0 Safari/537.36", undefined],
])("%s", (text, expected = text) => expect(anonymize(text)).toBe(expected));
