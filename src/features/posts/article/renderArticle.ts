import { h, type VNode } from "vue";
import { segmentMessageText } from "#entities/chat/messages/index";
import { settings } from "#shared/config/settings";
import { normalizeImageUrl } from "#shared/lib/media/imageUrl";
import ForeignPicture from "../ForeignPicture.vue";
import type { ArticleBlock, ArticleDocument, ListItem } from "./document";
import { externalLink, sanitizeArticleHtml, type Inline } from "./inlineHtml";
import { truncateText } from "./text";

const WEB_ADDRESS = /^https?:\/\//i;
const MAX_DESCRIPTION = 200;

/** Returns an empty array for an empty text. */
function renderText(tag: string, html: string): VNode[] {
  const content = sanitizeArticleHtml(html);
  return content.length ? [h(tag, content)] : [];
}

function renderList(items: ListItem[], isOrdered: boolean): VNode[] {
  const rows = items.flatMap(({ html, items: inner }) => {
    const content: Inline[] = [...sanitizeArticleHtml(html), ...renderList(inner, isOrdered)];
    return content.length ? [h("li", content)] : [];
  });
  return rows.length ? [h(isOrdered ? "ol" : "ul", rows)] : [];
}

function renderBlock(block: ArticleBlock): VNode[] {
  switch (block.type) {
    case "paragraph":
      return renderText("p", block.html);
    case "header":
      return renderText(`h${block.level}`, block.html);
    case "list":
      return renderList(block.items, block.isOrdered);
    case "quote": {
      const text = sanitizeArticleHtml(block.html);
      const caption = sanitizeArticleHtml(block.captionHtml);
      return text.length ? [h("blockquote", [...text, caption.length > 0 && h("cite", ["— ", ...caption])])] : [];
    }
    case "code":
      return block.code ? [h("pre", { tabindex: 0 }, h("code", block.code))] : [];
    case "image": {
      const { url, caption } = block;
      if (!WEB_ADDRESS.test(url)) return [];
      return [h("figure", [h(ForeignPicture, { src: url, alt: caption }), caption && h("figcaption", caption)])];
    }
    case "delimiter":
      return [h("hr")];
    case "linkTool": {
      const { link, title, description, image } = block;
      if (!WEB_ADDRESS.test(link)) return [];
      return [
        h("div", { class: "link" }, [
          WEB_ADDRESS.test(image) &&
            h("img", { src: normalizeImageUrl(image), alt: "", loading: "lazy", referrerpolicy: "no-referrer" }),
          externalLink(link, [title || link]),
          description && h("p", truncateText(description, MAX_DESCRIPTION)),
        ]),
      ];
    }
  }
}

export const renderArticle = ({ blocks }: ArticleDocument): VNode[] => blocks.flatMap(renderBlock);

/** Browsers don't know the platform's own scheme. */
const webAddress = (link: string) => link.replace(/^merelin:\/\//i, () => `https://${settings.postLinkHosts[0]}/`);

/** Renders links as in messages. */
export const renderPlainText = (text: string): VNode =>
  h(
    "p",
    segmentMessageText(text).map(({ type, content, href }) =>
      type === "link" || type === "merelinLink" ? externalLink(href ?? webAddress(content), [content]) : content,
    ),
  );
