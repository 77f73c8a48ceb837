import { beforeEach, expect, test, vi } from "vitest";
import { hexDecode } from "../lib/index";
import { HVWIDGETS } from "./embeds";

const widgets = new HVWIDGETS();
const SITE = "https://site.example";
const page = globalThis as { HALVORAINSTANCE?: object; iFrameResize?: unknown; halvoradomain?: string };
const container = document.createElement("div");
beforeEach(() => {
  page.HALVORAINSTANCE = undefined;
  page.halvoradomain = "site.example";
  document.body.replaceChildren(container);
});

test.each([
  ["/index?s=a&v=b", "lenta", "a"],
  ["/index?s=&v=b", "lenta", "b"],
  ["/index?commentid=c", "comment", null],
  ["/post?s=a&commentid=c", "comment", "a"],
  ["/anna.k", "channel", "anna.k"],
  ["/author?address=PA", "channel", "PA"],
  ["/author", "channel", null],
  ["/", "channel", ""],
  ["/index?s=a&connect=PA&publicroom=r", "publicroom", "r"],
  ["/index?s=a&connect=PA&publicroom=r&stx=t", "transaction", "t"],
])("%s leads to the action %s with the id %s", (link, action, id) => {
  const parsed = widgets.url(SITE + link);
  expect(parsed).toMatchObject({ action, id });
  expect(JSON.parse(hexDecode(parsed.p))).toEqual({ black: false, comments: "no", ref: "" });
});

test("the application's component is used if it exists", () => {
  const hapi = { lenta: vi.fn(), transaction: vi.fn() };
  const curation = vi.fn(() => false);
  page.HALVORAINSTANCE = { platform: { hapi }, curation };
  container.remove(); // before the post is added to the page
  expect(widgets.makefromurl(container, `${SITE}/index?s=a&node=n`, undefined, { more: 1 })).toBe(true);
  const additional = { commentPs: { commentid: null, parentid: null }, node: "n", more: 1 };
  const shown = expect.objectContaining({ black: false, openapi: true, ...additional });
  expect(hapi.lenta).toHaveBeenCalledExactlyOnceWith(
    "a",
    container.querySelector(".openapihvra"),
    null,
    shown,
    additional,
  );
  expect(widgets.makefromurl(container, `${SITE}/index?stx=t`)).toBe(false);
  for (const unknown of ["publicroom", "constructor"])
    expect(widgets.make(1, unknown, "a", "", true, container)).toBe(false);
  curation.mockReturnValue(true);
  expect(widgets.makefromurl(container, `${SITE}/index?s=a`)).toBe(false);
});

test("without the application, an iframe is used, and the link is escaped", () => {
  const resized = vi.fn();
  page.iFrameResize = vi.fn((options: any) => {
    options.onBeforeResize(1);
    options.onResized();
  });
  const id = `"><img src=x onerror="isHarmed = true">&action=x`;
  widgets.makefromurl(container, `${SITE}/index?s=${encodeURIComponent(id)}`, resized);
  const frame = container.querySelector("iframe")!;
  expect(container.querySelectorAll("*")).toHaveLength(2);
  const address = new URL(frame.src);
  expect([address.host, address.pathname]).toEqual(["site.example", "/openapi.html"]);
  expect([...address.searchParams.keys()]).toEqual(["action", "id", "embeddingSettigns"]);
  expect(address.searchParams.get("id")).toBe(id);
  expect(page.iFrameResize).toHaveBeenCalledWith(expect.objectContaining({ checkOrigin: [SITE] }), frame);
  expect(resized.mock.calls).toEqual([[true], []]);
  widgets.makefromurl(container, `${SITE}/index?s=a`, true);
  expect(page.iFrameResize).toHaveBeenCalledTimes(2);
});
