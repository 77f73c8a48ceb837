import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { mobsearch, search } from "./index";

type Done = (html?: string, bind?: (...values: any[]) => void) => void;
const events = { search: vi.fn(), fastsearch: vi.fn(), clear: vi.fn(), blank: vi.fn(), active: vi.fn() };
const container = document.createElement("div");
let box: ReturnType<typeof search>;
const field = () => container.querySelector("input")!;
const results = () => container.querySelector(".fastSearchShow .searchFastResultWrapper")?.textContent;
const answer = (call: number, ...values: Parameters<Done>) =>
  (events.fastsearch.mock.calls[call][1] as Done)(...values);

beforeEach(() => {
  vi.resetAllMocks();
  document.body.replaceChildren(container);
  box = search(container, { events, time: 30, placeholder: `"><img>` });
  box.focus();
});
afterEach(() => box.destroy());

test("a fast search starts after typing, and outdated answers are ignored", async () => {
  expect(field().placeholder).toBe(`"><img>`);
  await userEvent.keyboard("ab");
  await expect.poll(() => events.fastsearch.mock.lastCall?.[0]).toBe("ab");
  const old = events.fastsearch.mock.calls.length - 1;
  await userEvent.keyboard("c");
  await expect.poll(() => events.fastsearch.mock.lastCall?.[0]).toBe("abc");
  answer(old, "old");
  expect(results()).toBeUndefined();
  const bind = vi.fn();
  answer(events.fastsearch.mock.calls.length - 1, "<p>new</p>", bind); // on a slow machine, "ab" may be searched twice
  expect(results()).toBe("new");
  expect(bind).toHaveBeenCalledOnce();
  field().click();
  expect(results()).toBe("new");
  document.body.click();
  expect(results()).toBeUndefined();
});

test("a full search cancels the fast search", async () => {
  await userEvent.keyboard("ab");
  await expect.poll(() => events.fastsearch.mock.lastCall?.[0]).toBe("ab");
  await userEvent.keyboard("c{Enter}");
  const asked = events.fastsearch.mock.calls.length; // on a slow machine, "abc" may be searched, too
  expect(events.search.mock.lastCall![0]).toBe("abc");
  expect(container.querySelector(".searchActive")).not.toBeNull();
  answer(asked - 1, "late");
  events.search.mock.lastCall![1]();
  expect(container.querySelector(".searchActive")).toBeNull();
  await new Promise((done) => setTimeout(done, 60));
  expect(events.fastsearch).toHaveBeenCalledTimes(asked);
  expect(results()).toBeUndefined();
});

test('the "clear" event tells how the text was removed', async () => {
  container.querySelector<HTMLElement>(".searchIconLabel")!.click();
  expect(events.blank).toHaveBeenCalledOnce();
  box.setvalue("text");
  container.querySelector<HTMLElement>("[event=clear]")!.click();
  expect(events.clear).toHaveBeenLastCalledWith("text");
  expect(box.getvalue()).toBe("");
  box.focus();
  await userEvent.keyboard("a{Backspace}");
  await expect.poll(() => events.clear.mock.lastCall).toEqual([true]);
});

test("on phones, a button opens a separate search page", async () => {
  const mobilesearch = vi.fn();
  const options = { mobileSearch: true, app: { platform: { ui: { mobilesearch } } } as any, placeholder: "Find" };
  expect(mobsearch(container, options)).toBeNull();
  await expect.poll(() => container.textContent).toBe("Find");
  container.querySelector("button")!.click();
  expect(mobilesearch).toHaveBeenCalledExactlyOnceWith(options);
});
