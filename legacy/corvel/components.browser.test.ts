/** How the platform object changes elements that the site's components have rendered. */
import { beforeEach, expect, test, vi } from "vitest";
import "../widgets";
import { hShare } from "../display/index";
import type { Host } from "./host";
import { Platform } from "./platform";

type Listener = (...values: any[]) => void;
/**
 * The tests set and delete globals through this alias: the application instance, the effects
 * player and the chart library.
 */
const page = globalThis as Record<string, any>;

let host: Host;
let container: HTMLElement;
/** The address whose key has signed the post. */
let signer: string;
/**
 * Stands in for the application's page loader. Tests read its recorded calls to learn which
 * component would have been opened, where and with what data.
 */
const load = vi.fn();
/**
 * The user's own profile: relation answers false to every question, so no author counts as
 * followed or blocked through it.
 */
const own = { regdate: new Date(0), relation: (): boolean => false };

// Each test gets an empty page, empty storage and a new platform. The container has to exist
// before the host that refers to it, and the host before the platform built from it.
beforeEach(() => {
  vi.clearAllMocks();
  localStorage.clear();
  document.body.innerHTML = "<main></main>";
  container = document.querySelector("main")!;
  host = {
    options: { url: "site.example" },
    user: { address: { value: "PAlice" }, isState: (done: Listener) => done(true) },
    localization: { key: "en", e: (key: string) => key },
    nav: { api: { load, go: vi.fn(), links: vi.fn() }, wnds: {} },
    Actions: { on() {}, verifiedTransactions: { author: async () => signer } },
    hsdk: {
      share: { get: () => post },
      accSet: { get: () => undefined },
      userInfo: { getmy: () => own, get: () => undefined },
    },
    el: { app: container },
    width: 800,
    height: 600,
  } as unknown as Host;
  // Host and platform refer to each other: the platform takes the host in its constructor, and
  // code that starts from the global instance finds the platform through the host.
  host.platform = new Platform(host);
  page.HALVORAINSTANCE = host;
});

/**
 * The host's share.get returns this object for any id. It can be declared after the host's setup
 * because the getter reads it only when called.
 */
const post = Object.assign(new hShare(), { txid: "post", address: "PBoris", caption: "12345678901" });

/**
 * A blank canvas gives a picture with exact dimensions as a data URL, so the tests need no image
 * files or network.
 */
function picture(width: number, height: number): string {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  return canvas.toDataURL();
}

test("article decoration sets the pictures' aspect ratio, opens the gallery and embeds links to the site", async () => {
  // The dimensions determine the ratios expected below: 20 / 10 gives 2.00 and 10 / 40 gives 0.50.
  const [wide, tall] = [picture(20, 10), picture(10, 40)];
  const blocks = [{ type: "carousel", data: [{ url: wide }, { url: tall }] }];
  // The cover measures 400 by 500, higher than wide, which is why "verticalcover" is expected on
  // the caption. Of the two embeds, only the second has an address of the site.
  container.innerHTML = `<div class="shareBgCaption"></div><div class="articleCover" image="${picture(400, 500)}"></div>
    <div class="article_carousel"><div class="article_carousel_container">
      <div class="img" image="${wide}" i="${wide}"></div><div class="img" image="${tall}" i="${tall}"></div>
    </div></div>
    <div class="article_this_embed" href="no link"></div>
    <div class="article_this_embed" href="https://site.example/post?s=other"></div>`;
  const article = Object.assign(post.clone(), { message: { blocks }, images: ["cover"] });
  // The promise resolves when the platform calls done, so the checks after it see the finished
  // text but perhaps not the pictures.
  await new Promise<void>((done) => void host.platform.ui.articledecoration(container, article, true, done));
  expect(container.className).toBe("ready");
  expect(container.querySelector(".shareBgCaption")!.className).toBe("shareBgCaption caption_medium verticalcover");
  const pictures = [...container.querySelectorAll<HTMLElement>(".img")];
  // the text doesn't wait for the pictures
  const ratios = () => pictures.map(({ style }) => parseFloat(style.aspectRatio).toFixed(2));
  // A ratio can be set only after its picture has loaded, so it is polled. Until then parseFloat
  // gives NaN, which doesn't match.
  await expect.poll(ratios).toEqual(["2.00", "0.50"]);
  await expect.poll(() => pictures[1].style.backgroundImage).toContain(tall);
  await expect.poll(() => container.querySelectorAll(".carousel_markers > *")).toHaveLength(2);
  // The first load is the embedded post. The gallery opened by the click further down is read from
  // the last call instead.
  const [embedded] = load.mock.calls[0];
  expect(embedded).toMatchObject({ id: "lenta", essenseData: { txids: ["other"], openapi: true } });
  // The second picture is clicked so that initialValue must be the picture clicked and not simply
  // the first of the list.
  pictures[1].click();
  const images = [wide, tall].map((src) => ({ src }));
  expect(load.mock.lastCall![0]).toMatchObject({ href: "imagegallery", essenseData: { initialValue: tall, images } });
});

test("without the application, a link to the site is embedded as an iframe", () => {
  // The next beforeEach puts the instance back, so the deletion doesn't reach other tests.
  delete page.HALVORAINSTANCE;
  container.setAttribute("href", "https://site.example/post?s=other");
  host.platform.ui.embeding(container);
  expect(container.querySelector("iframe")!.src).toContain("id=other");
});

test("an article is shown even if its cover is missing or loads too slowly", async () => {
  // The page has a caption but no .articleCover element, so there is no picture to wait for.
  container.innerHTML = '<div class="shareBgCaption"></div>';
  const done = vi.fn();
  await host.platform.ui.articledecoration(container, post, false, done);
  expect(container.firstElementChild!.classList).toContain("withoutimage");
  expect(done).toHaveBeenCalledOnce();
});

test("a banner to follow an author appears four times a day, and names the author twice", () => {
  container.innerHTML = '<div class="bannerComment"></div>';
  const { showCommentBanner } = host.platform.ui;
  vi.spyOn(host.platform.sdk.user, "me").mockReturnValue(own as never);
  // Returns what showCommentBanner returned if that is a value, and otherwise the addresses passed
  // to load in this one call. An empty list thus means that no banner was loaded.
  const invited = (address = "PBoris", block?: boolean) => {
    load.mockClear();
    const isOff = showCommentBanner(container, undefined, address, block);
    return isOff ?? load.mock.calls.map(([{ essenseData }]) => essenseData.address);
  };
  // The first two banners name no author, the next two name PBoris, and the fifth call loads
  // nothing because the limit of four is reached.
  expect(Array.from({ length: 5 }, () => invited())).toEqual([[undefined], [undefined], ["PBoris"], ["PBoris"], []]);
  // The stored time is in seconds and lies 90,000 s back, which is 25 hours. The used-up count of
  // 4 no longer holds, and the series starts again without a name.
  localStorage.setItem("commentBanner", JSON.stringify({ count: 4, next: Date.now() / 1000 - 90_000 }));
  expect(invited()).toEqual([undefined]);
  // The list of blocked banners works per author: PBoris gets none, while PAnna still does.
  localStorage.setItem("blockBanner", '["PBoris"]');
  expect([invited("PBoris", true), invited("PAnna", true)]).toEqual([[], ["PAnna"]]);
  // A count of -1 switches the banner off for good. Here showCommentBanner itself returns true,
  // which the helper passes on instead of a list.
  localStorage.setItem("commentBanner", '{"count":-1}');
  expect(invited()).toBe(true);
});

test("only one effect plays at a time, and its element is removed afterwards", async () => {
  const { effects, sdk } = host.platform;
  const done = vi.fn();
  effects.templates.donatehearts(container, done);
  expect(done).toHaveBeenCalledOnce(); // the page has no player
  const played: any[] = [];
  // This player is ready at once and only records what it is asked to play, so the test decides
  // when an effect ends.
  page.FX_Manager = class {
    prepare = (ready: Listener) => ready();
    effect = (...values: unknown[]) => void played.push(values);
  };
  effects.templates.donatehearts(container, done);
  // The hearts are still playing, so this second effect is dropped and its done is called
  // immediately. That is the second call, after the one made without a player.
  effects.templates.paidsubscription(container, done);
  expect(done).toHaveBeenCalledTimes(2);
  await vi.waitFor(() => expect(played).toHaveLength(1));
  // The last recorded value is the callback that the real player would call at the end of the
  // animation.
  const [, kind, options, end] = played[0];
  expect([kind, options]).toEqual(["hearts", expect.objectContaining({ color: "#ed1f1f", opacity: 0.9 })]);
  expect(container.querySelectorAll(".effect")).toHaveLength(1);
  // Ending the effect calls the done that was held back since the hearts started, the third call,
  // and removes the element.
  end();
  expect(done).toHaveBeenCalledTimes(3);
  expect(container.querySelector(".effect")).toBeNull();
  // With animations turned off, the callback still has to run, or code waiting for the effect
  // would hang.
  sdk.usersettings.meta.useanimations.value = false;
  effects.templates.paidsubscription(container, done);
  expect(done).toHaveBeenCalledTimes(4);
});

/**
 * Replaces the menu's template by one with the given entry plus "openOriginal", and answers the
 * request for the user's state with an empty object. Call it before metmenu, which needs both.
 */
function showMenuWith(entry: string): void {
  const template = () => `<div class="${entry}">${entry}</div><div class="openOriginal">Open</div>`;
  const sm = { fastTemplate: (_name: string, done: Listener) => done("", template) };
  Object.assign(host.platform, { sm });
  vi.spyOn(host.platform.sdk.ustate, "me").mockImplementation((done) => done!({} as never));
}

test("a payment for a post goes only to the author who signed it", async () => {
  showMenuWith("donate");
  const explain = vi.spyOn(host.platform, "errorHandler").mockReturnValue("");
  // The loop assigns the outer variable that the host's author() returns. PMallory differs from
  // the post's author PBoris, so the first round must be refused and the second accepted.
  for (signer of ["PMallory", "PBoris"]) {
    // In the second round this proves that the refused payment opened nothing.
    expect(load).not.toHaveBeenCalled();
    // A new button per round gets a menu of its own instead of the one bound to the previous
    // button.
    container.innerHTML = "<button>…</button>";
    host.platform.api.metmenu(container.querySelector("button")!, "post", {} as never);
    await vi.waitFor(() => expect(document.querySelector(".donate")).toBeTruthy());
    document.querySelector<HTMLElement>(".donate")!.click();
    // The count stays at one in the second round, so a matching signer causes no error. Since this
    // already holds then, the payment itself is awaited after the loop.
    await vi.waitFor(() => expect(explain).toHaveBeenCalledExactlyOnceWith("proxies_disagree", true));
  }
  await vi.waitFor(() => expect(load.mock.lastCall?.[0].essenseData).toHaveProperty("address", "PBoris"));
});

test("the post menu asks for confirmation, closes, and keeps the pin's icon if unpinning fails", async () => {
  showMenuWith("unpin");
  container.innerHTML = '<div class="metatable"><button>…</button><div class="pinnedIcon"><i></i></div></div>';
  const [button] = container.querySelectorAll("button");
  // Opens the menu, waits for the entry, clicks it, and checks in the same task that the menu has
  // closed.
  const choose = async (name: string) => {
    host.platform.api.metmenu(button, "post", {} as never);
    await vi.waitFor(() => expect(document.querySelector(`.${name}`)).toBeTruthy());
    document.querySelector<HTMLElement>(`.${name}`)!.click();
    expect(document.querySelector(`.${name}`)).toBeNull();
  };
  const set = vi.spyOn(host.platform.sdk.user, "accSetMy");
  const explain = vi.spyOn(host.platform, "errorHandler").mockReturnValue("");
  host.mobileview = true;
  // The first round fails with "network" and the second succeeds with null, so the icon must
  // survive the first and vanish in the second.
  for (const error of ["network", null]) {
    set.mockImplementation((_settings, done) => done!(error));
    if (error) await choose("unpin");
    else {
      button.click(); // the menu was bound at its first opening
      document.querySelector<HTMLElement>(".unpin")!.click();
    }
    // Nothing is saved before this confirmation. An empty pin is what unpins the post.
    document.querySelector<HTMLElement>(".dialog .btn1")!.click();
    expect(set).toHaveBeenLastCalledWith({ pin: "" }, expect.any(Function));
    expect(container.querySelectorAll(".pinnedIcon > *")).toHaveLength(error ? 1 : 0);
  }
  // One call over both rounds means that the successful one reports nothing.
  expect(explain).toHaveBeenCalledExactlyOnceWith("network", true);
});

test("the scroll-to-top button appears after scrolling, and an element gets only one hint marker", () => {
  const { plissing, upbutton } = host.platform.api;
  host.events = { scroll: {}, resize: {} };
  // Sets the scroll position, then runs the registered listeners by hand, as a scroll event would.
  const isShown = (top: number) => {
    host.lastScrollTop = top;
    Object.values(host.events!.scroll).forEach((listener) => listener());
    return container.querySelector(".upbutton")!.classList.contains("active");
  };
  const button = upbutton(container, {});
  // The two positions enclose the threshold: hidden at 249, visible from 250.
  expect([249, 250].map(isShown)).toEqual([false, true]);
  button.destroy();
  // Destroying the button has to remove its listeners for both scrolling and resizing.
  expect(Object.keys({ ...host.events.scroll, ...host.events.resize })).toEqual([]);
  // The second marker replaces the first. Its tags appear in textContent, so the text was escaped
  // and not parsed as HTML.
  for (const text of ["one", "<b>two</b>"]) plissing({ el: container, text });
  expect(container.textContent).toBe("<b>two</b>");
});

test("a horizontal list of posts has arrows, and is shown once it has posts", async () => {
  const loaded = vi.fn();
  const settings = { caption: "<b>More</b>", hasshares: loaded };
  host.platform.hapi.horizontalLenta(container, null, settings);
  await vi.waitFor(() => expect(load).toHaveBeenCalledOnce());
  const [{ el, essenseData }] = load.mock.calls[0];
  expect(el.className).toBe("showmoreby");
  // No styles or posts are loaded here, so the sizes are set by hand to make the row scrollable:
  // 3000px of content in 300px.
  el.style = "width: 3000px; height: 10px";
  const row = Object.assign(el.parentElement, { style: "width: 300px; overflow: auto" });
  container.querySelector<HTMLElement>(".controlright")!.click();
  // One click scrolls by 270, which is 90% of the row's width of 300.
  await vi.waitFor(() => expect(row.scrollLeft).toBe(270));
  // Plays the part of the loaded list, which reports its posts through this callback. The wrapper
  // is marked as having items afterwards.
  essenseData.hasshares(["post"]);
  expect(loaded).toHaveBeenCalledWith(["post"]);
  await vi.waitFor(() => expect(container.firstElementChild!.className).toContain("hasitems"));
  expect(container.textContent).toBe("<b>More</b>");
});

test("a chart is exported as a picture", async () => {
  // The Cyrillic letter checks that text outside Latin-1 survives the conversion of the SVG into a
  // data URL.
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="10" height="10"><text>ж</text></svg>';
  page.Highcharts = {
    Chart: class {
      getSVG = () => svg;
    },
  };
  const graph = new host.platform.objects.graph({ chart: { height: 100, caption: "Coins" } });
  const picture = await new Promise<any>((done) => void graph.exportToPdf({ el: container, sizeRatio: 2 }, done));
  // The width defaults to 700, so the ratio is (700 × 2) / (100 × 2) = 7. The JPEG type shows that
  // the browser drew the picture, as the fallback gives PNG.
  expect(picture).toMatchObject({ caption: "Coins", ratio: 7, img: expect.stringMatching(/^data:image\/jpeg/) });
});
