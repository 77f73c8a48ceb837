import type { RouteLocationNormalized } from "vue-router";
import { expect, test, vi } from "vitest";
import { guard } from "#app/router";

const isSignedIn = vi.hoisted(() => vi.fn());
vi.mock("#app/signedIn/index", () => ({ isSignedIn, prefetchForNewcomer: () => {} }));

test.each([
  [
    "guests are redirected from a user's page to the welcome page",
    false,
    { requiresAuth: true },
    { name: "WelcomePage", query: { redirect: "/page?a=1" } },
  ],
  ["guests can open a page for guests", false, { requiresGuest: true }, undefined],
  ["users can open a page for users", true, { requiresAuth: true }, undefined],
  [
    "users are redirected from a page for guests to the chat",
    true,
    { requiresGuest: true },
    { name: "ChatPage", replace: true },
  ],
  ["users can open a page for everybody", true, {}, undefined],
])("%s", (_name, signedIn, meta, redirect) => {
  isSignedIn.mockReturnValue(signedIn);
  expect(guard({ meta, fullPath: "/page?a=1" } as RouteLocationNormalized)).toEqual(redirect);
});
