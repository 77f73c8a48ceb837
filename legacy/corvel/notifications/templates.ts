/** The HTML of notifications. Texts of other users are escaped. */
import type { hComment, hShare } from "../../display/index";
import { emojiPictures } from "../../display/emojiPictures";
import { clearStringXss, flb, parseVideo, trimHtml, withoutTags } from "../../lib/index";
import { Markup, markup } from "../../toolkit/markup";
import type { Host } from "../host";
import type { Platform } from "../platform";
import type { AppNotification } from "../sdk/social/notifications";

export interface Author {
  address?: string;
  name?: string;
  image?: string;
}

/** Icons for payments, by the note that the platform's pages add to them. */
const PAYMENT_ICONS = new Map([
  ["a:donate", "fa-heart"],
  ["a:reward", "fa-heart"],
  ["a:a", "fa-heart"],
  ["a:monetization", "fa-heart"],
  ["a:subscription", "fa-fire"],
]);

const page = globalThis as { electron?: unknown };
const icon = (name: string) => markup`<i class="fas ${name}"></i>`;

const pictures = (images: string[], className: string) =>
  markup`<div class="imagesContainer">${images.map((image) => markup`<div class="imagesWrapper"><div class="${className}" image="${image}" i="${image}"></div></div>`)}</div>`;

/** Whether only paying subscribers may see the post. Applications without coins ignore that. */
export const isPaid = (share: hShare, { nuvotdisable, paidsubscriptiondisable }: Host): boolean =>
  share.visibility() === "paid" && !nuvotdisable && !paidsubscriptiondisable;

export function createTemplates(platform: Platform) {
  const { app } = platform;
  const e = (key: string): string => app.localization.e(key);

  const displayName = ({ name, address }: Author): string =>
    platform.sdk.user.maskNotAllowedName(name || address || "");

  const link = ({ name = "" }: Author, content: unknown, isLinked = true) =>
    isLinked ? markup`<a href="${encodeURIComponent(name.toLowerCase())}">${content}</a>` : markup`${content}`;

  /** Names and counts the attachments of a post. */
  function attachmentsOf({ url, images, message, tags }: hShare) {
    if (parseVideo(url).type) return [markup`<b>${flb(e("video"))}</b> `, icon("fa-play")];
    const links = typeof message === "string" ? (message.match(platform.linkPattern)?.length ?? 0) : 0;
    const counts: [key: string, count: number][] = [
      ["timages", images.length],
      ["tlinks", links],
      ["e13280", tags.length],
    ];
    return counts.flatMap(([key, count]) => (count ? `${flb(e(key))} (${count}) ` : []));
  }

  const time = (seconds?: number | string | Date): string => {
    if (!Number(seconds)) return "";
    const date = seconds instanceof Date ? seconds : new Date(Number(seconds) * 1000);
    const text = app.reltime?.(date) ?? date.toLocaleString();
    return String(markup`<div class="time"><span class="realtime" time="${date}">${text}</span></div>`);
  };

  const frame = (
    picture: unknown,
    caption: unknown,
    tips: string,
    at: number | string | Date | undefined,
    extra?: string,
  ) =>
    String(
      markup`<div class="cwrapper"><div class="cell cellforimage"><div class="icon">${picture}</div></div><div class="ccell"><div class="infomain"><div class="caption">${caption}</div><div class="tips">${new Markup(tips)}</div></div>${new Markup(time(at))}</div>${extra ? markup`<div class="ccell extra">${new Markup(extra)}</div>` : ""}</div>`,
    );

  const userPicture = (image?: string, letter?: string) =>
    markup`<div class="usericon" contain ban=".gif" image="${image || "*"}">${!image && letter ? markup`<span class="letter">${letter}</span>` : ""}</div>`;

  const commentBlock = ({ renders, images }: hComment, thumbs?: string) => {
    const text = renders.previewEmojidis();
    return String(
      markup`<div class="commentmessage"><div class="commentmessagewrapper table"><div class="tcell fortext">${text && markup`<span class="commenttext commentprev">${new Markup(text)}</span>`}${images.length > 0 && markup`<div class="commentimages commentprev">${pictures(images, "image imageCommentOpen")}</div>`}</div>${thumbs ? markup`<div class="tcell forthumbs">${new Markup(thumbs)}</div>` : ""}</div></div>`,
    );
  };

  return {
    /** The name without HTML tags. */
    _user: (author: Author): string => withoutTags(displayName(author)),

    /** A short summary. Its only HTML is the pictures of emoji. */
    _share: (share: hShare, count = 20): string => {
      const text = trimHtml(clearStringXss(share.caption || share.renders.text()), count);
      return emojiPictures(text) + (share.repost ? ` + ${e("reposted")}` : "");
    },

    share: (share: hShare, extra?: string, isExtended?: boolean): string => {
      if (app.curation?.()) return "";
      const isHidden = isPaid(share, app);
      const { images, repost } = share;
      const length = isExtended ? (app.mobileview ? 80 : 180) : 20;
      const text = trimHtml(clearStringXss(share.caption || share.renders.text()), length);
      const attachments = isHidden ? [] : attachmentsOf(share);
      const hasPictures = !isHidden && images.length > 0;
      return String(
        markup`<div class="sharepreview"><div class="shareprwrapper">${!isExtended && hasPictures && markup`<div class="tcell forimage"><div class="img" image="${images[0]}"></div></div>`}<div class="tcell fortext">${isHidden ? markup`<b>${e("fastmessagepaidsubscription_share")}</b>` : text.length > 2 && markup`<span>${new Markup(text)}</span>`}${repost && markup`${icon("fa-share")} ${e("reposted")}`}${isExtended && hasPictures && markup`<div class="shareimages commentprev">${pictures(images, "image")}</div>`}${attachments.length > 0 && markup`<div class="additionalcontent"> + ${attachments}</div>`}</div>${extra ? markup`<div class="tcell extra">${new Markup(extra)}</div>` : ""}</div></div>`,
      );
    },

    transaction: ({ amountall, tx, opmessage }: AppNotification, message?: string): string => {
      const symbol = PAYMENT_ICONS.get(opmessage);
      const amount = platform.mp.coin(amountall || tx?.amount);
      return String(
        markup`<div class="transactionmessage"><div class="transactionmessagewrapper">${message && markup`<div class="tcell formessage">${message}</div>`}<div class="tcell foramount">+${amount} NUVOT ${symbol && icon(symbol)}</div></div></div>`,
      );
    },

    comment: (comment: hComment): string => commentBlock(comment),
    commentScore: (comment: hComment, thumbs?: string): string => commentBlock(comment, thumbs),

    star: (count: number | string): string =>
      String(markup`<div class="messagestar" count="${count}">${count} ${page.electron ? "★" : icon("fa-star")}</div>`),

    thumbs: (value: number): string => {
      const [sign, name] = value < 0 ? ["👎", "fa-thumbs-down fa-flip-horizontal"] : ["👍", "fa-thumbs-up"];
      return String(markup`<div class="messagethumbs" value="${value}">${page.electron ? sign : icon(name)}</div>`);
    },

    /** The layout of most notifications. With `donation`, the caption is HTML. */
    user: (
      author: Author | null | undefined,
      html = "",
      isLinked = false,
      caption?: string,
      extra?: string,
      at?: number | string | Date,
      donation?: boolean,
    ): string => {
      if (!author?.name) return html;
      const { address = "", name, image } = author;
      const isMe = address && address === platform.sdk.address.hvra()?.address;
      const shownName = !isMe && link(author, markup`<b class="adr">${displayName(author)}</b>`, isLinked);
      const badge = new Markup(platform.ui.markUser(address));
      const picture = link(author, userPicture(image, [...name][0].toUpperCase()), isLinked);
      const text = caption && markup` ${donation ? new Markup(caption) : caption}`;
      return frame(markup`${picture}${badge}`, markup`${shownName}${text}`, html, at, extra);
    },

    time,

    subscribe: (author?: Author): string =>
      author?.name ? String(markup`<div class="subscribeWrapper">${link(author, e("gotoprofileMessage"))}</div>`) : "",

    simple: (message: { image?: string; caption?: string; text?: string; time?: number }): string => {
      const { image, caption, text, time: at } = message;
      return frame(userPicture(image), caption && markup` ${caption}`, String(markup`${text}`), at);
    },
  };
}
export type Templates = ReturnType<typeof createTemplates>;
