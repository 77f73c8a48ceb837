/** Pictures that elements name in their attribute "image", and show as their background. Each is loaded once. */
import { replaceArchiveInImage } from "../article/images";
import { clearStringXss, parseVideo, rifticker, videoImage } from "../lib/index";
import { resize } from "../lib/pictures";
import { markup } from "./markup";
import { elementsOf, forCaller, type Elements } from "./selection";

interface Options {
  clbk?(): void;
}

/** Stands for no picture. */
const NONE = "*";
const MAX_STILLS = 200;
const SIDE = 2048;

const page = globalThis as { app?: { disablegif?(): boolean } };

/** Pages read these too. What can be shown by the address that was found: nothing for what can't be loaded. */
export const imagesLoadedCache: Record<string, string> = Object.create(null);
export const imagesLoadingCache: Record<string, Promise<string>> = Object.create(null);
/** Data URLs, which take room. */
const stills: string[] = [];

function currentAddress(found: string): string {
  const address = replaceArchiveInImage(found);
  const id = /\/(?:shorts|embed)\/([^/?]+)\?/.exec(address)?.[1];
  return (id && parseVideo(address).type === "youtube" && videoImage({ type: "youtube", id })) || address;
}

const isStill = (address: string): boolean => address.includes(".gif") && Boolean(page.app?.disablegif?.());

async function prepare(address: string): Promise<string> {
  if (isStill(address)) {
    const still = await new Promise<string | null>((done) => resize(address, SIDE, SIDE, done, "jpeg", 0.9));
    if (!still) throw new Error("no picture");
    if (stills.push(address) > MAX_STILLS) delete imagesLoadedCache[stills.shift()!];
    return still;
  }
  await Object.assign(new Image(), { src: address }).decode();
  return address;
}

const load = async (address: string): Promise<string> =>
  imagesLoadedCache[address] ??
  (imagesLoadingCache[address] ??= prepare(address)
    .catch((error: unknown) => {
      console.warn("[pictures] not loaded:", address, error);
      addEventListener("online", () => delete imagesLoadedCache[address], { once: true });
      return NONE;
    })
    .then((result) => {
      delete imagesLoadingCache[address];
      return (imagesLoadedCache[address] = result);
    }));

/** Nothing in the address can end its place in a style. */
const styleAddress = (address: string): string =>
  `url("${address.replace(/["'()\\\s]/g, (character) => `%${character.charCodeAt(0).toString(16).padStart(2, "0")}`)}")`;

/** Shows a picture that is there already. */
export function bgImagesClApply(element: Elements, address: string): void {
  const place = { backgroundSize: "cover", backgroundPosition: "center center", backgroundRepeat: "no-repeat" };
  for (const shownIn of elementsOf(element)) {
    Object.assign(shownIn.style, { backgroundImage: styleAddress(address), ...place });
    shownIn.setAttribute("imageloaded", "true");
    shownIn.setAttribute("image", NONE);
  }
}

async function show(element: HTMLElement): Promise<void> {
  const found = element.getAttribute("image");
  const hasPicture = found && found !== NONE;
  if (hasPicture) element.setAttribute("data-image", found);
  const address = hasPicture ? await load(currentAddress(found)) : NONE;
  await new Promise<void>((done) =>
    rifticker.add(() => {
      if (address !== NONE) bgImagesClApply(element, address);
      else if (!hasPicture) element.setAttribute("imageloaded", "true");
      element.setAttribute("image", NONE);
      done();
    }),
  );
}

const picturedIn = (element: Elements) =>
  elementsOf(element).flatMap((root) => [...root.querySelectorAll<HTMLElement>("[image]")]);

/** Ends when all pictures in the element are there, or can't be had. */
export async function bgImagesCl(element: Elements, { clbk }: Options = {}): Promise<void> {
  await Promise.all(picturedIn(element).map(show));
  clbk?.();
}

/** What an element names, or has named before it was shown. Without a size when it can't be had. */
export async function pictureOf(element: Element): Promise<HTMLImageElement> {
  const picture = new Image();
  const found = element.getAttribute("data-image") ?? element.getAttribute("image");
  if (found && found !== NONE) picture.src = currentAddress(found);
  await picture.decode().catch(() => {});
  return picture;
}

/** Attributes for markup: with the picture itself where it is known already. */
export function bgImagesClApplyTemplate(found = ""): string {
  const address = currentAddress(clearStringXss(found));
  const known = imagesLoadedCache[address] ?? NONE;
  if (known === NONE) return String(markup`image="${address || NONE}"`);
  const style = `background-image: ${styleAddress(known)}; background-size: cover; background-position: center center; background-repeat: no-repeat`;
  return String(markup`image="*" imageloaded="true" style="${style}"`);
}

interface Loaded {
  elements: Elements;
  images: HTMLImageElement[];
}

/** For pages that want the pictures themselves, for their sizes. */
export async function bgImages(element: Elements, { clbk }: { clbk?(loaded?: Loaded): void } = {}): Promise<void> {
  const elements = picturedIn(element);
  if (!elements.length) return clbk?.();
  const [images] = await Promise.all([Promise.all(elements.map(pictureOf)), bgImagesCl(element)]);
  clbk?.({ elements: forCaller(elements), images: images.filter(({ naturalWidth }) => naturalWidth) });
}
