import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { hShare, hComment } from "../../display/index";
import type { Platform } from "../platform";
import { createTemplates } from "./templates";
import { Toasts } from "./toasts";

const HOSTILE = `x" onerror="isHarmed = true"><img src=x onerror="isHarmed = true">`;

let platform: Platform;
let toasts: Toasts;
const app = { localization: { e: (key: string) => key }, nav: { api: { links() {} } }, mobileview: false };

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  vi.spyOn(console, "warn").mockImplementation(() => {});
  document.body.innerHTML = `<style>.fastMessage { position: fixed; height: 100px } .hidden { display: none }</style><div id="bar"></div>`;
  const sdk = { address: { hvra: () => undefined }, user: { maskNotAllowedName: (name: string) => name } };
  const ui = { markUser: () => "" };
  platform = { app, sdk, ui, mp: { coin: String }, focus: true, linkPattern: /\w+\.\w+/g } as unknown as Platform;
  toasts = new Toasts(platform);
  toasts.hideallnotificationsel = document.querySelector("#bar");
});
afterEach(() => {
  toasts.destroyMessages();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const frame = () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
const shown = () =>
  [...document.querySelectorAll<HTMLElement>(".fastMessage:not(.hidden)")].map(({ textContent, style }) => [
    textContent.trim(),
    style.bottom,
  ]);

test("four toasts are visible, older ones reappear when there is space, and a bar closes all", async () => {
  toasts.fastMessage("0");
  await frame();
  expect(shown()).toEqual([["0", "5px"]]);
  for (const text of ["1", "2", "3", "4"]) toasts.fastMessage(text);
  await frame();
  expect(shown()).toEqual([
    ["1", "55px"],
    ["2", "160px"],
    ["3", "265px"],
    ["4", "370px"],
  ]);
  document.querySelectorAll<HTMLElement>(".fastMessage .close")[4].click();
  await frame();
  expect(shown().map(([text]) => text)).toEqual(["0", "1", "2", "3"]);
  for (let n = 0; n < 30; n++) toasts.fastMessage("more");
  expect(toasts.fastMessages).toHaveLength(20);
  await frame();
  document.querySelector<HTMLElement>("#bar > .hidenf")!.click();
  await frame();
  expect([shown(), document.querySelector("#bar")!.childElementCount]).toEqual([[], 0]);
});

test("a toast closes after five seconds, but not while the page has no focus", async () => {
  const closed = vi.fn();
  toasts.fastMessage("first", closed);
  vi.advanceTimersByTime(5300);
  expect(closed).toHaveBeenCalledTimes(1);
  toasts.fastMessage("second", closed);
  const [element] = document.getElementsByClassName("fastMessage");
  vi.advanceTimersByTime(5100); // it is fading out
  element.dispatchEvent(new PointerEvent("pointerenter"));
  vi.advanceTimersByTime(60_000);
  expect(element.className).toBe("fastMessage");
  element.dispatchEvent(new PointerEvent("pointerleave"));
  platform.focus = false;
  vi.advanceTimersByTime(60_000);
  expect(toasts.fastMessages).toHaveLength(1);
  platform.focus = true;
  toasts.resumeToasts();
  vi.advanceTimersByTime(4900);
  expect(toasts.fastMessages).toHaveLength(1);
  vi.advanceTimersByTime(400);
  expect(toasts.fastMessages).toEqual([]);
});

test("texts of other users are escaped, in attributes too", async () => {
  const templates = createTemplates(platform);
  const author = { address: "P", name: `Eve${HOSTILE}`, image: HOSTILE };
  const post = new hShare();
  post._import({ c: HOSTILE, m: HOSTILE, t: [HOSTILE], i: [`https://images.example/${HOSTILE}`] });
  const comment = new hComment();
  comment._import({ msgparsed: { message: HOSTILE, images: [HOSTILE] } });
  const parts = [
    templates.share(post, "", true),
    templates._share(post),
    templates.comment(comment),
    templates.transaction({ tx: { amount: 1 } }, HOSTILE),
    templates.star(HOSTILE),
    templates.simple({ image: HOSTILE, caption: HOSTILE, text: HOSTILE }),
  ];
  toasts.fastMessage(templates.user(author, parts.join(""), true, HOSTILE, "", 5));
  await frame();
  await new Promise((done) => requestIdleCallback(done, { timeout: 200 }));
  expect(document.querySelectorAll(".fastMessage img, .fastMessage [onerror]")).toHaveLength(0);
  expect(globalThis).not.toHaveProperty("isHarmed");
  expect(document.querySelector(".adr")!.textContent).toBe(author.name);
});
