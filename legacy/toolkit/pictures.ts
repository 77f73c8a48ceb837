/** Loads the pictures that elements name in their attribute "image", and shows them as backgrounds. Each is loaded once. */
import { replaceArchiveInImage } from "../article/images";
import { clearStringXss, parseVideo, rifticker, videoImage } from "../lib/index";
import { resize } from "../lib/pictures";
import { markup } from "./markup";
import { elementsOf, forCaller, type Elements } from "./selection";

interface Options {
  clbk?(): void;
}

/** The attribute's value for "no picture". */
const NONE = "*";
/** Still images of GIFs are data URLs, so only the latest ones stay cached. */
const MAX_CACHED_STILLS = 200;
const MAX_STILL_SIDE = 2048;

const page = globalThis as { app?: { disablegif?(): boolean } };

/** Pages read both caches. They map an original URL to the URL to display, or to `NONE` if loading has failed. */
export const imagesLoadedCache: Record<string, string> = Object.create(null);
export const imagesLoadingCache: Record<string, Promise<string>> = Object.create(null);
const cachedStills: string[] = [];

function currentUrl(found: string): string {
  const url = replaceArchiveInImage(found);
  const id = /\/(?:shorts|embed)\/([^/?]+)\?/.exec(url)?.[1];
  return (id && parseVideo(url).type === "youtube" && videoImage({ type: "youtube", id })) || url;
}

const needsStill = (url: string): boolean => url.includes(".gif") && Boolean(page.app?.disablegif?.());

async function prepare(url: string): Promise<string> {
  if (needsStill(url)) {
    const still = await new Promise<string | null>((done) =>
      resize(url, MAX_STILL_SIDE, MAX_STILL_SIDE, done, "jpeg", 0.9),
    );
    if (!still) throw new Error("no picture");
    if (cachedStills.push(url) > MAX_CACHED_STILLS) delete imagesLoadedCache[cachedStills.shift()!];
    return still;
  }
  await Object.assign(new Image(), { src: url }).decode();
  return url;
}

const load = async (url: string): Promise<string> =>
  imagesLoadedCache[url] ??
  (imagesLoadingCache[url] ??= prepare(url)
    .catch((error: unknown) => {
      console.warn("[pictures] not loaded:", url, error);
      addEventListener("online", () => delete imagesLoadedCache[url], { once: true });
      return NONE;
    })
    .then((result) => {
      delete imagesLoadingCache[url];
      imagesLoadedCache[url] = result;
      return result;
    }));

/** Escapes characters that could end the URL in a style. */
const cssUrl = (url: string): string =>
  `url("${url.replace(/["'()\\\s]/g, (character) => `%${character.charCodeAt(0).toString(16).padStart(2, "0")}`)}")`;

/** Shows a picture that is loaded already. */
export function bgImagesClApply(element: Elements, url: string): void {
  const layout = { backgroundSize: "cover", backgroundPosition: "center center", backgroundRepeat: "no-repeat" };
  for (const target of elementsOf(element)) {
    Object.assign(target.style, { backgroundImage: cssUrl(url), ...layout });
    target.setAttribute("imageloaded", "true");
    target.setAttribute("image", NONE);
  }
}

async function show(element: HTMLElement): Promise<void> {
  const found = element.getAttribute("image");
  const hasPicture = found && found !== NONE;
  if (hasPicture) element.setAttribute("data-image", found);
  const url = hasPicture ? await load(currentUrl(found)) : NONE;
  await new Promise<void>((done) =>
    rifticker.add(() => {
      if (url !== NONE) bgImagesClApply(element, url);
      else if (!hasPicture) element.setAttribute("imageloaded", "true");
      element.setAttribute("image", NONE);
      done();
    }),
  );
}

const elementsWithPicture = (element: Elements) =>
  elementsOf(element).flatMap((root) => [...root.querySelectorAll<HTMLElement>("[image]")]);

/** Resolves when all pictures within the element are loaded or have failed. */
export async function bgImagesCl(element: Elements, { clbk }: Options = {}): Promise<void> {
  await Promise.all(elementsWithPicture(element).map(show));
  clbk?.();
}

/** Loads an element's picture, even if it is already displayed. On errors, the result has no size. */
export async function pictureOf(element: Element): Promise<HTMLImageElement> {
  const picture = new Image();
  const found = element.getAttribute("data-image") ?? element.getAttribute("image");
  if (found && found !== NONE) picture.src = currentUrl(found);
  await picture.decode().catch(() => {});
  return picture;
}

/** Returns attributes for use in HTML. If the picture is already loaded, they display it. */
export function bgImagesClApplyTemplate(found = ""): string {
  const url = currentUrl(clearStringXss(found));
  const cached = imagesLoadedCache[url] ?? NONE;
  if (cached === NONE) return String(markup`image="${url || NONE}"`);
  const style = `background-image: ${cssUrl(cached)}; background-size: cover; background-position: center center; background-repeat: no-repeat`;
  return String(markup`image="*" imageloaded="true" style="${style}"`);
}

interface Loaded {
  elements: Elements;
  images: HTMLImageElement[];
}

/** For pages that also need the sizes of the pictures. */
export async function bgImages(element: Elements, { clbk }: { clbk?(loaded?: Loaded): void } = {}): Promise<void> {
  const elements = elementsWithPicture(element);
  if (!elements.length) return clbk?.();
  const [images] = await Promise.all([Promise.all(elements.map(pictureOf)), bgImagesCl(element)]);
  clbk?.({ elements: forCaller(elements), images: images.filter(({ naturalWidth }) => naturalWidth) });
}
