import { beforeEach, expect, test, vi } from "vitest";

const address = `P${"a".repeat(33)}`;
const room = "!abc:matrix.kavro.example";

let links: typeof import("#app/deepLinks");
const handlers = { onInvite: vi.fn(), onJoin: vi.fn(), onMalformed: vi.fn() };

beforeEach(async () => {
  vi.resetModules();
  vi.clearAllMocks();
  links = await import("#app/deepLinks");
});

test.each([
  [`kavro://invite?ref=${address}`, "onInvite", { address }],
  [`https://www.kavro.example/invite/?ref=${address}`, "onInvite", { address }],
  [`https://kavro.example/invite/?ref=${address}).`, "onInvite", { address }],
  [`kavro://join?room=${encodeURIComponent(room)}`, "onJoin", { roomId: room }],
  [`https://kavro.example/room/${encodeURIComponent(room)}`, "onJoin", { roomId: room }],
  [`kavro://room?id=${encodeURIComponent(room)}`, "onJoin", { roomId: room }],
  ["kavro://invite?ref=somebody", "onMalformed", "kavro://invite?ref=somebody"],
  ["https://kavro.example/join?room=", "onMalformed", "https://kavro.example/join?room="],
  ["https://kavro.example/room/%E0%A4%A", "onMalformed", "https://kavro.example/room/%E0%A4%A"],
  ["kavro://share?text=hello", null, null],
  [`https://elsewhere.example/invite?ref=${address}`, null, null],
  ["no link at all", null, null],
])("the link %s is passed to %s", (url, called, value) => {
  links.routeDeepLink(url, handlers);
  for (const [name, handler] of Object.entries(handlers))
    expect(handler.mock.calls, name).toEqual(name === called ? [[value]] : []);
});

test("up to sixteen links wait for the handlers, and an error in one doesn't stop the others", () => {
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(console, "error").mockReturnValue();
  for (let i = 0; i < 17; i++) links.dispatchDeepLink(`kavro://join?room=!${i}:server.example`, "listener");
  handlers.onJoin.mockImplementationOnce(() => {
    throw new Error("not yet");
  });
  links.setDeepLinkHandlers(handlers);
  expect(handlers.onJoin).toHaveBeenCalledTimes(16);
  expect(handlers.onJoin).toHaveBeenLastCalledWith({ roomId: "!15:server.example" });
});

test("the link that launched the application is handled once, even if it is reported twice", () => {
  vi.useFakeTimers();
  const url = `kavro://invite?ref=${address}`;
  links.setDeepLinkHandlers(handlers);
  links.dispatchDeepLink(url, "cold-start");
  links.dispatchDeepLink(`kavro://join?room=${room}`, "listener");
  links.dispatchDeepLink(url, "listener");
  expect(handlers.onInvite).toHaveBeenCalledTimes(1);
  expect(handlers.onJoin).toHaveBeenCalledTimes(1);
  links.dispatchDeepLink(url, "cold-start");
  vi.advanceTimersByTime(6000);
  links.dispatchDeepLink(url, "listener");
  expect(handlers.onInvite).toHaveBeenCalledTimes(3);
  vi.useRealTimers();
});
