/**
 * Sanitizes the markup in an article's texts. An inert parser reads it, and only the elements on the list below are built from
 * the result.
 */
import { h, type VNode } from "vue";
import { openExternalUrl } from "#shared/native/externalUrl";

const ALLOWED_TAGS = new Set(["B", "STRONG", "I", "EM", "U", "A", "BR", "CODE", "MARK"]);
/** Removed with their content. Of other elements, the content stays. */
const DROPPED_TAGS = new Set(
  "SCRIPT STYLE IFRAME OBJECT EMBED FORM INPUT BUTTON TEXTAREA SELECT OPTION META LINK BASE NOSCRIPT".split(" "),
);
/** Each character matches only one part, which avoids catastrophic backtracking for unclosed tags. */
const TAG = /<(\/?)([a-z][^\s/<>]*)((?:[\s/][^<>]*)?)>|<![^<>]*>|</gi;

/**
 * Keeps only the tags above, and attributes only for links. The browser's parser repeats all differing open tags in each new
 * paragraph: 50 kB of them would become millions of elements.
 */
const simplify = (html: string) =>
  html.replace(TAG, (found, slash: string, name = "", attributes: string) => {
    const tag = name.toUpperCase();
    if (ALLOWED_TAGS.has(tag) || DROPPED_TAGS.has(tag)) return `<${slash}${tag}${tag === "A" ? attributes : ""}>`;
    return found === "<" ? "&lt;" : "";
  });

const SAFE_HREF = /^\s*(?:https?:\/\/|mailto:|tel:)/i;

export type Inline = VNode | string;

/** A link that opens outside of the application. Without a safe target, only its content is returned. */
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

/** Returns an empty array if no visible text remains. */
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
