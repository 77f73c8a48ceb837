/** What others have done: ratings, reposts, posts, comments, messages, and who follows. */
import { settings } from "#shared/config/settings";
import type { hShare } from "../../../display/index";
import { clearStringXss } from "../../../lib/index";
import { markup, Markup } from "../../../toolkit/markup";
import { elementsOf } from "../../../toolkit/selection";
import type { Notice } from "../../sdk/social/notifications";
import { isPaid } from "../templates";
import type { Toast } from "../toasts";
import { audio, loading, onClick, tried, type Kind, type KindHelp } from "./kind";

/** From this one on a rating of a post is a good one. */
const GOOD = 3;
const UNITS = 1e8;

const textBlock = (html: string): string => String(markup`<div class="text">${new Markup(html)}</div>`);

export function socialKinds(help: KindHelp): Record<string, Kind> {
  const { e, isBlocked, isOn, loadAuthor, openPost, platform, templates } = help;
  const { app } = platform;

  async function loadPost(id?: string): Promise<hShare | undefined> {
    if (!id) return undefined;
    await tried(app.hsdk.share.load(id));
    return app.hsdk.share.get(id);
  }
  const summaryLength = () => (app.mobileview ? 50 : 100);
  const summary = (share: hShare) => templates._share(share, summaryLength());
  const reasonOf = ({ reason, mesType }: Notice): string => reason || mesType;

  // ---- ratings of comments ----

  const cScore: Kind = {
    electronSettings: { size: "medium" },
    loadMore: loading(async (notice) => {
      const { comment } = app.hsdk;
      notice.i = notice.value < 0 ? "👎" : "👍";
      const known = comment.get(notice.commentid);
      // a node that is asked only now has counted it already
      if (known) known[notice.upvoteVal > 0 ? "scoreUp" : "scoreDown"]++;
      const [user] = await Promise.all([loadAuthor(notice.addrFrom), tried(comment.load(notice.commentid))]);
      Object.assign(notice, { user, comment: comment.get(notice.commentid) });
    }),
    audio: audio(({ comment, user }) => Boolean(user && comment) && isOn("commentScore")),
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

  const reshare: Kind = {
    loadMore: loading(async (notice) => {
      const [user] = await Promise.all([
        loadAuthor(notice.addrFrom),
        tried(app.hsdk.share.load([notice.txid!, notice.txidRepost].filter(Boolean))),
      ]);
      const [share, shareReposted] = app.hsdk.share.gets([notice.txid!, notice.txidRepost]);
      Object.assign(notice, { user, share, shareReposted });
    }),
    audio: audio(({ share }) => Boolean(share)),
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

  async function loadNewPost(notice: Notice): Promise<void> {
    if (!notice.addrFrom) return;
    notice.txid ??= notice.txids;
    const [user, share] = await Promise.all([loadAuthor(notice.addrFrom), loadPost(notice.txid)]);
    Object.assign(notice, { user, share });
  }
  const newPost = ({ share, time, user }: Notice): string => {
    const content = share && templates.share(share, "", true);
    return content ? templates.user(user, content, true, e("e13332"), "", time) : "";
  };

  const postfromprivate: Kind = {
    loadMore: loading(loadNewPost),
    audio: audio(({ share }) => Boolean(share)),
    fastMessage: newPost,
    fastMessageEvents: ({ share, txid }: Notice, toast: Toast, close) => {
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

  const sharehalvora: Kind = {
    loadMore: loading((notice) => {
      notice.addrFrom ||= settings.platformAccount;
      return loadNewPost(notice);
    }),
    audio: postfromprivate.audio,
    fastMessage: newPost,
    fastMessageEvents: reshare.fastMessageEvents,
    notificationData: ({ share, user }) =>
      user && share ? { caption: templates._user(user), text: summary(share) } : undefined,
  };

  // ---- comments ----

  /** By reason: the setting, and the key of the caption. */
  const answers = new Map([
    ["post", ["comments", "e13337"]],
    ["answer", ["answers", "e13338"]],
  ]);

  function donated(amount: string): string {
    const coins = Number(amount) / UNITS || 0;
    return String(markup`<span>${e("donated")}</span> <span class="donate"> +${coins} NUVOT </span>`);
  }

  const comment: Kind = {
    electronSettings: { size: "medium" },
    loadMore: loading(async (notice) => {
      if (reasonOf(notice) === "system") return;
      notice.txid = notice.commentid ??= notice.txid;
      if (notice.posttxid) app.hsdk.clear.all("share", notice.posttxid); // it has one comment more
      const [user, share] = await Promise.all([
        loadAuthor(notice.addrFrom),
        loadPost(notice.posttxid),
        tried(app.hsdk.comment.load(notice.commentid)),
      ]);
      Object.assign(notice, { user, share, comment: app.hsdk.comment.get(notice.commentid) });
    }),
    audio: audio((notice) => {
      const [setting] = answers.get(reasonOf(notice)) ?? [];
      return Boolean(setting && notice.comment && notice.user) && isOn(setting!);
    }),
    fastMessage: (notice) => {
      const { addrFrom, amount, donation, text, time, user } = notice;
      const reason = reasonOf(notice);
      if (isBlocked(addrFrom)) return "";
      if (reason === "system") return `<b>System notification</b>${textBlock(clearStringXss(text ?? ""))}`;
      const [setting, key] = answers.get(reason) ?? [];
      if (!setting || !notice.comment || !user || !isOn(setting)) return "";
      const content = textBlock(templates.comment(notice.comment));
      const reply = markup`<div class="tcell foranswer"><button class="reply ghost">${e("reply")}</button></div>`;
      const isGift = Boolean(reason === "post" && donation && amount);
      const caption = isGift ? donated(amount) : e(key);
      return templates.user(user, content, true, caption, String(reply), time, isGift);
    },
    fastMessageEvents: ({ commentid, parentid, posttxid }, toast, close) => {
      const reply = { answerid: commentid, parentid: parentid || "" };
      onClick(toast, ".commentprev", () => openPost(posttxid, close, { ...reply, noaction: true }));
      onClick(toast, ".reply", () => openPost(posttxid, close, reply));
    },
    fastMessageEventsFst: ({ amount, donation }, toast) => {
      if (!donation || !amount) return;
      elementsOf(toast.el)[0].classList.add("dnt");
      help.play("donatehearts");
    },
    notificationData: (notice) => {
      const [setting, key] = answers.get(reasonOf(notice)) ?? [];
      if (!setting || !notice.comment || !notice.user) return undefined;
      const caption = `${templates._user(notice.user)} ${e(key)}`;
      return { text: notice.comment.renders.previewEmojidis(), topic: setting, caption };
    },
  };

  // ---- events: the kinds of these are in `mesType` ----

  async function renewProfile(address: string): Promise<void> {
    const { userInfo } = app.hsdk;
    if (!userInfo.getRawProfile(address)) return;
    await userInfo.load(address, false, true);
    if (address !== app.user.address.value) return;
    app.modules?.menu?.module?.restart?.();
    app.nav.clbks?.history?.navigation?.();
  }

  const event: Kind = {
    electronSettings: { size: "small" },
    loadMore: loading(async (notice) => {
      const { addrFrom, mesType, posttxid } = notice;
      if (!addrFrom) return;
      if (mesType === "userInfo") return renewProfile(addrFrom);
      if (mesType === "upvoteShare" && posttxid) {
        for (const kind of ["share", "postScores"]) app.hsdk.clear.all(kind, posttxid);
        notice.electronSettings = { size: "medium" };
        notice.share = await loadPost(posttxid);
      }
      if (mesType?.includes("ubscribe")) app.hsdk.clear.all("subscribers", app.user.address.value!);
      notice.user = await loadAuthor(addrFrom);
    }),
    audio: audio(({ mesType, share, upvoteVal }) => {
      if (mesType === "upvoteShare") return Boolean(share) && upvoteVal >= GOOD && isOn("upvotes");
      return mesType === "subscribe" && isOn("followers");
    }),
    fastMessage: ({ addrFrom, mesType, share, time, upvoteVal, user }) => {
      if (isBlocked(addrFrom)) return "";
      const isNewFollower = mesType === "subscribe" || mesType === "subscribePrivate";
      if (isNewFollower && isOn("followers"))
        return templates.user(user, templates.subscribe(user), true, e("subscribeUserMessage"), "", time);
      const isGood = upvoteVal >= GOOD;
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
      return mesType === "upvoteShare" && share && upvoteVal >= GOOD
        ? { text: `${name} ${e("e13343")}, ${upvoteVal} ★`, topic: "upvotes", caption: e("e13344") }
        : undefined;
    },
  };

  const message: Kind = {
    loadMore: loading(async (notice) => {
      if (!notice.address) return false;
      notice.user = await loadAuthor(notice.address);
      return Boolean(notice.user.name);
    }),
    audio: audio(),
    fastMessage: ({ address, user }) =>
      isBlocked(address) ? "" : templates.user(user, textBlock(templates.subscribe(user)), true),
  };

  return { cScore, reshare, postfromprivate, sharehalvora, comment, event, message };
}
