import { expect, test, vi } from "vitest";
import { isWhitelistedHost, resolveBridgeOnEnable, shouldRouteThroughTor } from "./torRules";

test("requests to hosts on the list don't use Tor, and the shell decides about others", async () => {
  expect([isWhitelistedHost("www.youtube.com"), isWhitelistedHost("notyoutube.com")]).toEqual([true, false]);
  const decide = vi.fn(async () => true);
  expect(await shouldRouteThroughTor("https://youtube.com/watch", decide)).toBe(false);
  expect(decide).not.toHaveBeenCalled();
  expect(await shouldRouteThroughTor("https://matrix.kavro.example/", decide)).toBe(true);
});

test.each([
  ["neveruse", "auto", "ru", "en", "snowflake"],
  ["neveruse", "always", "en", "fa-IR", "snowflake"],
  ["neveruse", "auto", "en", "en-GB", "none"],
  ["auto", "always", "ru", "ru", "none"],
  ["auto", "neveruse", "ru", "ru", "none"],
] as const)(
  "changing the mode from %s to %s with the languages %s and %s selects the bridge %s",
  (before, mode, locale, browser, bridge) =>
    expect(resolveBridgeOnEnable(before, mode, "none", locale, browser)).toBe(bridge),
);
