/** Completes the markup of an article after a component of the site has rendered it: carousels, embedded media, the cover. */
import { edjsHTMLCnt } from "../../article/index";
import type { Article } from "../../article/types";
import type { hShare } from "../../display/index";
import { sleep } from "#shared/lib/async/timeout";
import { decodeEntities } from "../../lib/format";
import { bgImagesCl, carousel, pictureOf } from "../../toolkit/index";
import { elementsOf, type Elements } from "../../toolkit/selection";

const page = globalThis as {
  HVWIDGETS?: new () => { makefromurl(element: Element, link: string, resized: true): unknown };
};

const READY_DELAY_MS = 150;
const COVER_TIMEOUT_MS = 3500;
/** Height divided by width. */
const MAX_PICTURE_RATIO = 1.99;
const SMALL_PICTURE = { width: 300, height: 200 };

interface Size {
  width: number;
  height: number;
}

async function sizeOf(element: Element): Promise<Size | undefined> {
  const { naturalWidth: width, naturalHeight: height } = await pictureOf(element);
  return width ? { width, height } : undefined;
}

const imageUrlsOf = ({ message }: hShare): string[] =>
  typeof message === "object"
    ? edjsHTMLCnt(null)(null)
        .getallimages(message as Article)
        .map(decodeEntities)
    : [];

function lengthClass({ length }: string): string {
  if (length <= 10) return "caption_small";
  return length <= 60 ? "caption_medium" : "caption_long";
}

async function coverClasses(article: HTMLElement): Promise<string[]> {
  const pictures = article.querySelectorAll(".articleCover[image], .articleCover [image]");
  const sizes = (await Promise.all([...pictures].map(sizeOf))).filter((size) => !!size);
  if (sizes.some(({ width, height }) => width < SMALL_PICTURE.width || height < SMALL_PICTURE.height))
    return ["smallimage"];
  const last = sizes.at(-1);
  return last && last.height > last.width ? ["verticalcover"] : [];
}

export function createArticleDecoration(showImages: (addresses: string[], first: string) => boolean) {
  /** Replaces the element's content with the media or page that it links to. */
  function embeding(el: Elements): void {
    const [element] = elementsOf(el);
    const link = element.getAttribute("href");
    if (link && URL.canParse(link) && page.HVWIDGETS) new page.HVWIDGETS().makefromurl(element, link, true);
  }

  async function shapeCarousel(element: HTMLElement): Promise<void> {
    const pictures = [...element.querySelectorAll<HTMLElement>(".img")];
    const sizes = await Promise.all(pictures.map(sizeOf));
    for (const [i, size] of sizes.entries())
      if (size) pictures[i].style.aspectRatio = `${1 / Math.min(size.height / size.width, MAX_PICTURE_RATIO)}`;
    new carousel(element, ".img", ".article_carousel_container");
  }

  function extend(article: HTMLElement, urls: string[]): void {
    const open = (url?: string | null) => url && showImages(urls, url);
    for (const element of article.querySelectorAll<HTMLElement>(".article_carousel")) {
      void shapeCarousel(element);
      for (const picture of element.querySelectorAll(".img"))
        picture.addEventListener("click", () => open(picture.getAttribute("i")));
    }
    for (const element of article.querySelectorAll(".article_this_embed"))
      try {
        embeding(element);
      } catch (error) {
        console.warn("[corvel] not embedded:", error);
      }
    for (const picture of article.querySelectorAll(".article_image img"))
      picture.addEventListener("click", () => open(picture.getAttribute("src")));
  }

  async function articledecoration(
    el: Elements,
    share: hShare,
    isExtended?: boolean,
    done?: () => void,
  ): Promise<void> {
    const [article] = elementsOf(el);
    const caption = article.querySelector(".shareBgCaption");
    caption?.classList.add(lengthClass(share.caption));
    if (isExtended) extend(article, imageUrlsOf(share));
    const none = ["withoutimage"];
    const cover = coverClasses(article);
    void bgImagesCl(article);
    const classes = share.images[0] ? await Promise.race([cover, sleep(COVER_TIMEOUT_MS).then(() => none)]) : none;
    caption?.classList.add(...classes);
    await sleep(READY_DELAY_MS);
    article.classList.add("ready");
    done?.();
  }

  return { articledecoration, embeding };
}
