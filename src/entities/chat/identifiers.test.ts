import { describe, expect, it } from "vitest";
import {
  DEFAULT_MATRIX_HOST,
  MATRIX_HOSTS,
  accountHexId,
  base64Text,
  matrixId,
  matrixIdLocalPart,
  orderHostsFrom,
} from "./identifiers";
import { directRoomAliasHash, sha224Digest } from "./directRoomAlias";

const hash = (text: string) => Buffer.from(sha224Digest(text)).toString("hex");

describe("identifiers", () => {
  it("reads and makes Matrix user ids", () => {
    expect(matrixId("5031")).toBe(`@5031:${DEFAULT_MATRIX_HOST}`);
    expect(["@5031:server:80", "5031", "", undefined].map(matrixIdLocalPart)).toEqual(["5031", "5031", "", ""]);
  });

  it("doesn't take another server's user for an account", () => {
    expect(accountHexId(matrixId("5031"))).toBe("5031");
    expect(accountHexId("5031")).toBe("5031");
    expect(accountHexId("@5031:elsewhere")).toBe("@5031:elsewhere");
  });

  it("computes the same room alias for both users, from the rounded product of their ids", () => {
    const [a, b] = ["5054657374416464726573734f6e65", "50546573744164647265737354776f"];
    expect(directRoomAliasHash(a, b)).toBe(hash("3.4793732703108566e+71"));
    expect(directRoomAliasHash(b, a, 2)).toBe(hash("3.4793732703108566e+71-2"));
    expect(directRoomAliasHash(a, a)).toBeNull();
  });

  it("moves the preferred home server to the front", () => {
    const [main, mirror] = MATRIX_HOSTS;
    expect(orderHostsFrom(mirror)).toEqual([mirror, main]);
    expect(orderHostsFrom("other")).toEqual(["other", main, mirror]);
    expect(orderHostsFrom("127.0.0.1:2", ["http://127.0.0.1:1", "http://127.0.0.1:2"])[0]).toBe("http://127.0.0.1:2");
  });
});

describe("base64Text", () => {
  it.each([
    ["a\r\nb", "YQpi", "a\nb"],
    ["é я", "w6kg0Y8=", "é я"],
    ["€", "4oKs", "€"],
    ["😀", "7aC97biA", "😀"], // two groups of three bytes, not UTF-8's one of four
  ])("encodes %j", (text, encoded, decoded) => {
    expect(base64Text.encode(text)).toBe(encoded);
    expect(base64Text.decode(encoded)).toBe(decoded);
  });

  it("ignores characters outside the alphabet", () => {
    expect(base64Text.decode(" YQ\npi-")).toBe("a\nb");
  });
});
