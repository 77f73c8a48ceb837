/** Finds web and e-mail addresses in texts, and links with the platform's own scheme. */
import linkifyHtml from "linkify-html";
import { registerCustomProtocol, tokenize } from "linkifyjs";
import { formatInternalLink, formatInternalLinkHref, formatInternalLinkReverse, linkScheme } from "./links";

registerCustomProtocol(linkScheme());

const MAX_SHOWN = 50;
const shorten = (text: string) => (text.length > MAX_SHOWN ? `${text.slice(0, MAX_SHOWN)}…` : text);

/** Makes links of them. Of untrusted texts they are marked, so that the client warns before it opens them. */
export function findAndReplaceLink(html = "", isUntrusted = false): string {
  try {
    return linkifyHtml(html, {
      attributes: { shelllink: "_system", ...(isUntrusted && { donottrust: "true" }) },
      truncate: 150,
      format: (text, type) => shorten(type === "url" ? formatInternalLink(text) : text),
      formatHref: (link, type) => (type === "url" ? formatInternalLinkHref(link) : link),
    });
  } catch {
    return html;
  }
}

/** Leaves in place of each the address that it leads to. */
export const findAndReplaceLinkClear = (text = "", format = formatInternalLinkHref): string =>
  tokenize(text)
    .map((token) => {
      if (!token.isLink) return token.toString();
      const target = token.toHref("http");
      return (token.t === "url" ? format(target) : target).replace("mailto:", "");
    })
    .join("");

export const findAndReplaceLinkClearReverse = (text = ""): string =>
  findAndReplaceLinkClear(text, formatInternalLinkReverse);

export const donottrustLink = (html: string): string => html.replaceAll("<a ", `<a donottrust="donottrust" `);
