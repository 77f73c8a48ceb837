/**
 * The markup inside an article's texts is read by a parser that runs and loads nothing, and what is on the list below
 * is built anew from it.
 */
import { h, type VNode } from "vue";
import { openExternalUrl } from "#shared/native/externalUrl";

const ALLOWED_TAGS = new Set(["B", "STRONG", "I", "EM", "U", "A", "BR", "CODE", "MARK"]);
/** These go with all that they hold; of other tags the content stays. */
const DROPPED_TAGS = new Set(
  "SCRIPT STYLE IFRAME OBJECT EMBED FORM INPUT BUTTON TEXTAREA SELECT OPTION META LINK BASE NOSCRIPT".split(" "),
);
/** No character fits two parts of it, else a tag without an end would be tried at each of its letters. */
const TAG = /<(\/?)([a-z][^\s/<>]*)((?:[\s/][^<>]*)?)>|<![^<>]*>|</gi;

/**
 * Leaves the tags above, and attributes to links only. A browser's parser repeats every open tag that differs from the others
 * in each new paragraph: 50 kB of them would become millions of elements.
 */
const simplify = (html: string) =>
  html.replace(TAG, (found, slash: string, name = "", attributes: string) => {
    const tag = name.toUpperCase();
    if (ALLOWED_TAGS.has(tag) || DROPPED_TAGS.has(tag)) return `<${slash}${tag}${tag === "A" ? attributes : ""}>`;
    return found === "<" ? "&lt;" : "";
  });

const SAFE_HREF = /^\s*(?:https?:\/\/|mailto:|tel:)/i;

export type Inline = VNode | string;

/** A link that opens outside the messenger; without a safe target only its content. */
export const externalLink = (href: string, content: Inline[]): VNode =>
  SAFE_HREF.test(href)
    ? h(
        "a",
        {
          href,
          target: "_blank",
          rel: "noopener noreferrer",
          onClick(event: Event) {
            event.preventDefault();
            void openExternalUrl(href);
          },
        },
        content,
      )
    : h("span", content);

/** Empty when nothing is left to read. */
export function sanitizeArticleHtml(html: string): Inline[] {
  const { body } = new DOMParser().parseFromString(`<div>${simplify(html)}`, "text/html");
  const nodes = sanitizeChildren(body);
  return nodes.some((node) => typeof node !== "string" || node.trim()) ? nodes : [];
}

const sanitizeChildren = (parent: Node): Inline[] => [...parent.childNodes].flatMap(sanitizeNode);

function sanitizeNode(node: Node): Inline[] {
  if (node instanceof Text) return [node.data];
  if (!(node instanceof Element)) return [];
  const tag = node.tagName.toUpperCase();
  if (DROPPED_TAGS.has(tag)) return [];
  const content = sanitizeChildren(node);
  if (!ALLOWED_TAGS.has(tag)) return content;
  return [tag === "A" ? externalLink(node.getAttribute("href") ?? "", content) : h(tag.toLowerCase(), content)];
}
