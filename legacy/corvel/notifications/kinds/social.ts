/** Notifications about other users' actions: ratings, reposts, posts, comments, messages and new followers. */
import { settings } from "#shared/config/settings";
import type { hShare } from "../../../display/index";
import { clearStringXss } from "../../../lib/index";
import { markup, Markup } from "../../../toolkit/markup";
import { elementsOf } from "../../../toolkit/selection";
import type { AppNotification } from "../../sdk/social/notifications";
import { isPaid } from "../templates";
import type { Toast } from "../toasts";
import { soundIf, loadWith, onClick, catchAndLog, type Kind, type KindContext } from "./kindContext";

const MIN_GOOD_RATING = 3;
const UNITS_PER_COIN = 1e8;

const textBlock = (html: string): string => String(markup`<div class="text">${new Markup(html)}</div>`);

export function createSocialKinds(context: KindContext): Record<string, Kind> {
  const { e, isBlocked, isOn, loadAuthor, openPost, platform, templates } = context;
  const { app } = platform;

  async function loadPost(id?: string): Promise<hShare | undefined> {
    if (!id) return undefined;
    await catchAndLog(app.hsdk.share.load(id));
    return app.hsdk.share.get(id);
  }
  const summaryLength = () => (app.mobileview ? 50 : 100);
  const summary = (share: hShare) => templates._share(share, summaryLength());
  const reasonOf = ({ reason, mesType }: AppNotification): string => reason || mesType;

  // ---- ratings of comments ----

  const cScore: Kind = {
    electronSettings: { size: "medium" },
    loadMore: loadWith(async (notification) => {
      const { comment } = app.hsdk;
      notification.i = notification.value < 0 ? "👎" : "👍"; // for older pages
      const cached = comment.get(notification.commentid);
      // a comment that isn't cached is loaded below, and includes the new rating
      if (cached) cached[notification.upvoteVal > 0 ? "scoreUp" : "scoreDown"]++;
      const [user] = await Promise.all([
        loadAuthor(notification.addrFrom),
        catchAndLog(comment.load(notification.commentid)),
      ]);
      Object.assign(notification, { user, comment: comment.get(notification.commentid) });
    }),
    audio: soundIf(({ comment, user }) => Boolean(user && comment) && isOn("commentScore")),
    fastMessage: ({ addrFrom, comment, time, upvoteVal, user }) => {
      const isWanted = isOn("commentScore") && (upvoteVal > 0 || isOn("downvotes"));
      if (isBlocked(addrFrom) || !comment || comment.deleted || !isWanted) return "";
      const [content, thumbs] = [textBlock(templates.commentScore(comment)), templates.thumbs(upvoteVal)];
      return templates.user(user, content, true, `${e("upvoteCommentMessage")}:`, thumbs, time);
    },
    fastMessageEvents: ({ comment }, toast, close) =>
      onClick(toast, ".commentprev", () => {
        const { id, parentid, postid } = comment;
        openPost(postid, close, { answerid: id, parentid: parentid || "", noaction: true });
      }),
    notificationData: ({ comment, upvoteVal, user }) =>
      user && comment && !comment.deleted && upvoteVal > 0
        ? { text: `${templates._user(user)} ${e("e13328")}`, caption: e("e13329") }
        : undefined,
  };

  // ---- posts ----

  /** `txid` is the new repost, `txidRepost` the user's post. */
  const reshare: Kind = {
    loadMore: loadWith(async (notification) => {
      const [user] = await Promise.all([
        loadAuthor(notification.addrFrom),
        catchAndLog(app.hsdk.share.load([notification.txid!, notification.txidRepost].filter(Boolean))),
      ]);
      const [share, shareReposted] = app.hsdk.share.gets([notification.txid!, notification.txidRepost]);
      Object.assign(notification, { user, share, shareReposted });
    }),
    audio: soundIf(({ share }) => Boolean(share)),
    fastMessage: ({ addrFrom, share, shareReposted, time, user }) => {
      if (isBlocked(addrFrom) || !share || !shareReposted) return "";
      const [repost, post] = [share, shareReposted].map((shown) => templates.share(shown, "", true));
      const content = `${repost}<div class="sharedivide"></div>${post}`;
      const mark = `<div class="repostshare"><i class="fas fa-share"></i></div>`;
      return templates.user(user, content, true, e("e13331"), mark, time);
    },
    fastMessageEvents: ({ txid }, toast, close) => onClick(toast, ".sharepreview", () => openPost(txid!, close)),
    notificationData: ({ share, shareReposted, user }) =>
      user && share && shareReposted
        ? { caption: `${templates._user(user)} ${e("e13330")}`, text: summary(shareReposted) }
        : undefined,
  };

  async function loadNewPost(notification: AppNotification): Promise<void> {
    if (!notification.addrFrom) return;
    notification.txid ??= notification.txids;
    const [user, share] = await Promise.all([loadAuthor(notification.addrFrom), loadPost(notification.txid)]);
    Object.assign(notification, { user, share });
  }
  const newPost = ({ share, time, user }: AppNotification): string => {
    const content = share && templates.share(share, "", true);
    return content ? templates.user(user, content, true, e("e13332"), "", time) : "";
  };

  /** A new post of another account. */
  const postfromprivate: Kind = {
    loadMore: loadWith(loadNewPost),
    audio: soundIf(({ share }) => Boolean(share)),
    fastMessage: newPost,
    fastMessageEvents: ({ share, txid }: AppNotification, toast: Toast, close) => {
      if (share.itisstream() || isPaid(share, app)) elementsOf(toast.el)[0].classList.add("bright");
      onClick(toast, ".sharepreview", () => {
        if (!share.itisstream() && !(share.itisvideo() && app.television)) return openPost(txid!, close);
        app.nav.api.load({ open: true, href: `index?video=1&v=${txid}`, history: true });
        close();
      });
    },
    notificationData: ({ share, user }) =>
      user && share ? { caption: `${templates._user(user)} ${e("e13332")}`, text: summary(share) } : undefined,
  };

  /** A post that the platform announces. */
  const sharehalvora: Kind = {
    loadMore: loadWith((notification) => {
      notification.addrFrom ||= settings.platformAccount;
      return loadNewPost(notification);
    }),
    audio: postfromprivate.audio,
    fastMessage: newPost,
    fastMessageEvents: reshare.fastMessageEvents,
    notificationData: ({ share, user }) =>
      user && share ? { caption: templates._user(user), text: summary(share) } : undefined,
  };

  // ---- comments ----

  /** The setting and the caption's key for each reason of a notification. */
  const commentReasons = new Map([
    ["post", ["comments", "e13337"]],
    ["answer", ["answers", "e13338"]],
  ]);

  function donationCaption(amount: string): string {
    const coins = Number(amount) / UNITS_PER_COIN || 0;
    return String(markup`<span>${e("donated")}</span> <span class="donate"> +${coins} NUVOT </span>`);
  }

  const comment: Kind = {
    electronSettings: { size: "medium" },
    loadMore: loadWith(async (notification) => {
      if (reasonOf(notification) === "system") return;
      notification.commentid ??= notification.txid;
      notification.txid = notification.commentid;
      if (notification.posttxid) app.hsdk.clear.all("share", notification.posttxid); // its number of comments has changed
      const [user, share] = await Promise.all([
        loadAuthor(notification.addrFrom),
        loadPost(notification.posttxid),
        catchAndLog(app.hsdk.comment.load(notification.commentid)),
      ]);
      Object.assign(notification, { user, share, comment: app.hsdk.comment.get(notification.commentid) });
    }),
    audio: soundIf((notification) => {
      const [setting] = commentReasons.get(reasonOf(notification)) ?? [];
      return Boolean(setting && notification.comment && notification.user) && isOn(setting!);
    }),
    fastMessage: (notification) => {
      const { addrFrom, amount, donation, text, time, user } = notification;
      const reason = reasonOf(notification);
      if (isBlocked(addrFrom)) return "";
      if (reason === "system") return `<b>System notification</b>${textBlock(clearStringXss(text ?? ""))}`;
      const [setting, key] = commentReasons.get(reason) ?? [];
      if (!setting || !notification.comment || !user || !isOn(setting)) return "";
      const content = textBlock(templates.comment(notification.comment));
      const reply = markup`<div class="tcell foranswer"><button class="reply ghost">${e("reply")}</button></div>`;
      const isDonation = Boolean(reason === "post" && donation && amount);
      const caption = isDonation ? donationCaption(amount) : e(key);
      return templates.user(user, content, true, caption, String(reply), time, isDonation);
    },
    fastMessageEvents: ({ commentid, parentid, posttxid }, toast, close) => {
      const reply = { answerid: commentid, parentid: parentid || "" };
      onClick(toast, ".commentprev", () => openPost(posttxid, close, { ...reply, noaction: true }));
      onClick(toast, ".reply", () => openPost(posttxid, close, reply));
    },
    fastMessageEventsFst: ({ amount, donation }, toast) => {
      if (!donation || !amount) return;
      elementsOf(toast.el)[0].classList.add("dnt");
      context.play("donatehearts");
    },
    notificationData: (notification) => {
      const [setting, key] = commentReasons.get(reasonOf(notification)) ?? [];
      if (!setting || !notification.comment || !notification.user) return undefined;
      const caption = `${templates._user(notification.user)} ${e(key)}`;
      return { text: notification.comment.renders.previewEmojidis(), topic: setting, caption };
    },
  };

  // ---- events, whose kind is in `mesType` ----

  async function reloadProfile(address: string): Promise<void> {
    const { userInfo } = app.hsdk;
    if (!userInfo.getRawProfile(address)) return;
    await userInfo.load(address, false, true);
    if (address !== app.user.address.value) return;
    app.modules?.menu?.module?.restart?.();
    app.nav.clbks?.history?.navigation?.();
  }

  const event: Kind = {
    electronSettings: { size: "small" },
    loadMore: loadWith(async (notification) => {
      const { addrFrom, mesType, posttxid } = notification;
      if (!addrFrom) return;
      if (mesType === "userInfo") return reloadProfile(addrFrom);
      if (mesType === "upvoteShare" && posttxid) {
        for (const kind of ["share", "postScores"]) app.hsdk.clear.all(kind, posttxid);
        notification.electronSettings = { size: "medium" };
        notification.share = await loadPost(posttxid);
      }
      if (mesType?.includes("subscribe")) app.hsdk.clear.all("subscribers", app.user.address.value!);
      notification.user = await loadAuthor(addrFrom);
    }),
    audio: soundIf(({ mesType, share, upvoteVal }) => {
      if (mesType === "upvoteShare") return Boolean(share) && upvoteVal >= MIN_GOOD_RATING && isOn("upvotes");
      return mesType === "subscribe" && isOn("followers");
    }),
    fastMessage: ({ addrFrom, mesType, share, time, upvoteVal, user }) => {
      if (isBlocked(addrFrom)) return "";
      const isNewFollower = mesType === "subscribe" || mesType === "subscribePrivate";
      if (isNewFollower && isOn("followers"))
        return templates.user(user, templates.subscribe(user), true, e("subscribeUserMessage"), "", time);
      const isGood = upvoteVal >= MIN_GOOD_RATING;
      if (mesType !== "upvoteShare" || !share || !isOn(isGood ? "upvotes" : "downvotes")) return "";
      const caption = e(isGood ? "upvoteShareMessage" : "downvoteShareMessage");
      return templates.user(user, textBlock(templates.share(share)), true, caption, templates.star(upvoteVal), time);
    },
    fastMessageEvents: ({ posttxid }, toast, close) => onClick(toast, ".sharepreview", () => openPost(posttxid, close)),
    notificationData: ({ mesType, share, upvoteVal, user }) => {
      if (mesType === "userInfo") return { text: e("e13339"), topic: "rescued", caption: e("e13340") };
      if (!user) return undefined;
      const name = templates._user(user);
      if (mesType === "subscribe") return { text: `${name} ${e("e13341")}`, topic: "followers", caption: e("e13342") };
      return mesType === "upvoteShare" && share && upvoteVal >= MIN_GOOD_RATING
        ? { text: `${name} ${e("e13343")}, ${upvoteVal} ★`, topic: "upvotes", caption: e("e13344") }
        : undefined;
    },
  };

  const message: Kind = {
    loadMore: loadWith(async (notification) => {
      if (!notification.address) return false;
      notification.user = await loadAuthor(notification.address);
      return Boolean(notification.user.name);
    }),
    audio: soundIf(),
    fastMessage: ({ address, user }) =>
      isBlocked(address) ? "" : templates.user(user, textBlock(templates.subscribe(user)), true),
  };

  return { cScore, reshare, postfromprivate, sharehalvora, comment, event, message };
}
