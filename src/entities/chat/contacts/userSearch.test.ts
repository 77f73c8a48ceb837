import { expect, it, vi } from "vitest";
import type { MatrixClientService } from "#entities/chat/matrix/index";
import { DEFAULT_MATRIX_HOST } from "#entities/chat/identifiers";
import { hexEncodeName } from "#entities/platform/hexName";
import { mergeHits, parseDirectoryUser, searchServers } from "./userSearch";

const loadPlatform = vi.hoisted(() => vi.fn<() => Promise<unknown>>(() => new Promise(() => {})));
vi.mock("#entities/platform/index", () => ({ loadPlatform }));

const address = "PBenxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx";
const id = `@${hexEncodeName(address)}:${DEFAULT_MATRIX_HOST}`;

it.each([
  [
    { user_id: id, display_name: "Ben", avatar_url: "mxc://x/y" },
    { address, name: "Ben", image: "mxc://x/y" },
  ],
  [
    { user_id: id, display_name: id },
    { address, name: address, image: "" },
  ],
  [{ user_id: `@${hexEncodeName(address)}:elsewhere.example` }, undefined],
  [{ user_id: `@ben:${DEFAULT_MATRIX_HOST}` }, undefined],
  [{ user_id: `@${hexEncodeName("ben")}:${DEFAULT_MATRIX_HOST}` }, undefined],
])("parses the directory entry %o", (hit, person) => expect(parseDirectoryUser(hit)).toEqual(person));

it("lists each person once, with the name from the first source", () => {
  const hit = (name: string, who = address) => ({ address: who, name, image: "" });
  expect(mergeHits([hit("Ben")], [hit("ben", address.toLowerCase()), hit("", "")])).toEqual([hit("Ben")]);
});

it("returns the home server's results when the platform doesn't answer, with names cut to the maximum length", async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const results = [{ user_id: id, display_name: "Ben".padEnd(60_000, "n") }];
  const service = { isReady: () => true, searchUserDirectory: async () => ({ results }) };
  const search = searchServers(service as unknown as MatrixClientService, "ben", () => {});
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await search).toMatchObject({ hits: [{ address, name: "Ben".padEnd(128, "n") }], isReachable: false });
  vi.useRealTimers();
});

it("shows people by their names on the chain, not by those from the home server or from one proxy", async () => {
  const names = ["Benjamin", "Mallory", undefined];
  const people = names.map((name, i) => ({ name, address: address.slice(0, -1) + "abc"[i] }));
  const platform = {
    searchUsers: async () => [{ address: people[1].address, name: "Benjamin", image: "" }],
    loadUsersInfo: async () => {},
    getUserData: (wanted: string) => people.find((one) => one.address === wanted),
  };
  loadPlatform.mockResolvedValue(platform);
  const results = people.map((one) => ({
    user_id: `@${hexEncodeName(one.address)}:${DEFAULT_MATRIX_HOST}`,
    display_name: "Ben",
  }));
  const service = { isReady: () => true, searchUserDirectory: async () => ({ results }) };
  const { hits } = await searchServers(service as unknown as MatrixClientService, "Benj", () => {});
  expect(hits.map(({ name }) => name)).toEqual(["Mallory", "Benjamin"]);
});
