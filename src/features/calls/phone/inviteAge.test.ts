import { expect, test } from "vitest";
import { isInviteEventExpired } from "./inviteAge";

const now = 1_000_000_000;

test.each([
  ["of unknown age", 0, 60_000, true],
  ["without a lifetime, within a minute", now - 59_999, undefined, false],
  ["without a lifetime, after a minute", now - 60_000, "soon", true],
  ["that wants to ring for ten minutes, after five", now - 300_000, 600_000, true],
])("whether an invitation %s has expired", (_, originServerTs, lifetime, isExpired) =>
  expect(isInviteEventExpired({ originServerTs, lifetime, now })).toBe(isExpired),
);
