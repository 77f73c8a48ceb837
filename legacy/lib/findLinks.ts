/** Turns web addresses, e-mail addresses and links with the platform's scheme into HTML links. */
import linkifyHtml from "linkify-html";
import { registerCustomProtocol, tokenize } from "linkifyjs";
import { formatInternalLink, formatInternalLinkHref, formatInternalLinkReverse, linkScheme } from "./links";

registerCustomProtocol(linkScheme());

const MAX_LENGTH = 50;
const shorten = (text: string) => (text.length > MAX_LENGTH ? `${text.slice(0, MAX_LENGTH)}…` : text);

/** Links in untrusted texts get an attribute that makes the client warn before it opens them. */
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

/** Replaces each link by the address to which it leads, as plain text. */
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
