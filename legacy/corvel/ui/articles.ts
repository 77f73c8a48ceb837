/** Finishes articles that a component of the site has drawn. */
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

const READY_MS = 150;
const COVER_PATIENCE_MS = 3500;
const TALLEST = 1.99;
const SMALL = { width: 300, height: 200 };

interface Size {
  width: number;
  height: number;
}

async function sizeOf(element: Element): Promise<Size | undefined> {
  const { naturalWidth: width, naturalHeight: height } = await pictureOf(element);
  return width ? { width, height } : undefined;
}

const addressesIn = ({ message }: hShare): string[] =>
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
  const named = article.querySelectorAll(".articleCover[image], .articleCover [image]");
  const sizes = (await Promise.all([...named].map(sizeOf))).filter((size) => !!size);
  if (sizes.some(({ width, height }) => width < SMALL.width || height < SMALL.height)) return ["smallimage"];
  const last = sizes.at(-1);
  return last && last.height > last.width ? ["verticalcover"] : [];
}

export function articles(showImages: (addresses: string[], first: string) => boolean) {
  /** Puts what the link leads to in the place of the element's content. */
  function embeding(el: Elements): void {
    const [element] = elementsOf(el);
    const link = element.getAttribute("href");
    if (link && URL.canParse(link) && page.HVWIDGETS) new page.HVWIDGETS().makefromurl(element, link, true);
  }

  async function shapeCarousel(element: HTMLElement): Promise<void> {
    const pictures = [...element.querySelectorAll<HTMLElement>(".img")];
    const sizes = await Promise.all(pictures.map(sizeOf));
    for (const [i, size] of sizes.entries())
      if (size) pictures[i].style.aspectRatio = `${1 / Math.min(size.height / size.width, TALLEST)}`;
    new carousel(element, ".img", ".article_carousel_container");
  }

  function extend(article: HTMLElement, addresses: string[]): void {
    const open = (address?: string | null) => address && showImages(addresses, address);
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
    if (isExtended) extend(article, addressesIn(share));
    const none = ["withoutimage"];
    const cover = coverClasses(article);
    void bgImagesCl(article);
    const classes = share.images[0] ? await Promise.race([cover, sleep(COVER_PATIENCE_MS).then(() => none)]) : none;
    caption?.classList.add(...classes);
    await sleep(READY_MS);
    article.classList.add("ready");
    done?.();
  }

  return { articledecoration, embeding };
}
