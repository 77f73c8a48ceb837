import type { RouteLocationNormalized } from "vue-router";
import { expect, test, vi } from "vitest";
import { guard } from "#app/router";

const isSignedIn = vi.hoisted(() => vi.fn());
vi.mock("#app/signedIn/index", () => ({ isSignedIn, prefetchForNewcomer: () => {} }));

test.each([
  ["a guest", false, { requiresAuth: true }, { name: "WelcomePage", query: { redirect: "/page?a=1" } }],
  ["a guest", false, { requiresGuest: true }, undefined],
  ["a member", true, { requiresAuth: true }, undefined],
  ["a member", true, { requiresGuest: true }, { name: "ChatPage", replace: true }],
  ["a member", true, {}, undefined],
])("%s (signed in: %s) on a page with %j", (_who, signedIn, meta, way) => {
  isSignedIn.mockReturnValue(signedIn);
  expect(guard({ meta, fullPath: "/page?a=1" } as RouteLocationNormalized)).toEqual(way);
});
