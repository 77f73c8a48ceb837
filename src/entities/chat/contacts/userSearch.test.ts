import { expect, it } from "vitest";
import { DEFAULT_MATRIX_HOST } from "#shared/lib/chatIdentifiers";
import { hexEncodeName } from "#shared/lib/hexName";
import { mergeHits, parseDirectoryUser } from "./userSearch";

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
])("reads the directory's %o", (hit, person) => expect(parseDirectoryUser(hit)).toEqual(person));

it("lists each person once, in the first source's words", () => {
  const hit = (name: string, who = address) => ({ address: who, name, image: "" });
  expect(mergeHits([hit("Ben")], [hit("ben", address.toLowerCase()), hit("", "")])).toEqual([hit("Ben")]);
});
