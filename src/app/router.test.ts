import type { RouteLocationNormalized } from "vue-router";
import { expect, test, vi } from "vitest";
import { guard } from "./router";

const auth = vi.hoisted(() => ({ isAuthenticated: false }));
vi.mock("#entities/auth/index", () => ({ useAuthStore: () => auth }));

test.each([
  ["a guest", false, { requiresAuth: true }, { name: "WelcomePage", query: { redirect: "/page?a=1" } }],
  ["a guest", false, { requiresGuest: true }, undefined],
  ["a member", true, { requiresAuth: true }, undefined],
  ["a member", true, { requiresGuest: true }, { name: "ChatPage" }],
  ["a member", true, {}, undefined],
])("%s (signed in: %s) on a page with %j", (_who, isAuthenticated, meta, way) => {
  auth.isAuthenticated = isAuthenticated;
  expect(guard({ meta, fullPath: "/page?a=1" } as RouteLocationNormalized)).toEqual(way);
});
