import { expect, test } from "vitest";
import { pickServersForId, type IceServer } from "./iceServers";

const server = (name: string, _type: IceServer["_type"]): IceServer => ({
  urls: [name],
  username: "",
  credential: "",
  _type,
});

test("both sides of a call pick the same few servers", () => {
  const servers = [
    ...["G1", "G2", "G3"].map((name) => server(name, "stunGlobal")),
    ...["T1", "T2", "T3"].map((name) => server(name, "turn")),
    server("S1", "stun"),
  ];
  expect(pickServersForId(servers, "abc").map(({ urls }) => urls[0])).toEqual(["T3", "T1", "S1", "G1"]);
});
