/** Decides which profiles, posts and comments are hidden. Uses only data that the client SDK has already loaded. */
import { isInOlderShell } from "#entities/platform/lib/device";
import { thislink } from "../../../../lib/links";
import { NameRules } from "./names";

/** The common fields of account states and profiles. */
interface Standing {
  reputation?: number;
  /** Complaints by their reason: all of them, and those about the account's first posts. */
  flags?: object;
  firstFlags?: object;
  postcnt?: number;
  likers_count?: number;
  blockers_count?: number;
  subscribers_count?: number;
  /** As a date, or in seconds. */
  regdate?: Date | number;
  user_reg_date?: number;
}

interface Comment {
  address?: string;
  message?: string;
  scoreDown?: number | string;
  blck_cnt_cmt?: unknown;
}

const DAY_MS = 86_400_000;
/** Complaints for this reason count three times. */
const SEVERE_REASON = "2";

const sum = (counts: number[]) => counts.reduce((total, count) => total + count, 0);
const counts = (table?: object): [reason: string, count: number][] =>
  Object.entries(table ?? {}).map(([reason, count]) => [reason, Number(count) || 0]);
const timeOf = (date: Date | number) => (typeof date === "number" ? date * 1000 : date.getTime());

export class Reputation extends NameRules {
  #me = (): string | null => this.platform.app.user.address.value;
  #standing = (address?: string | null): Standing | undefined => {
    const { userInfo, userState } = this.platform.app.hsdk;
    return address ? (userState.get(address) ?? userInfo.get(address)) : undefined;
  };

  /** Whether the address is the user's own. Always true if no user is signed in. */
  itisme = (address?: string | null): boolean => !this.#me() || address === this.#me();

  newuser = (address = this.#me()): boolean => {
    const standing = this.#standing(address);
    if (!standing) return false;
    const registered = standing.user_reg_date || standing.regdate;
    return !registered || timeOf(registered) + DAY_MS > Date.now();
  };

  reputationBlocked = (address?: string | null, threshold = -12): boolean => {
    const standing = this.#standing(address);
    if (!address || !standing || !Object.keys(standing).length) return false;
    const { bch, bchl, real } = this.platform;
    if (bch[address] || (bchl[address] && !isInOlderShell())) return true; // blocked everywhere, or only in browsers
    const { reputation = 0, likers_count: likers = 0, blockers_count: blockers = 0 } = standing;
    if (reputation <= threshold && !real[address]) return true;
    return this.#isDisliked(standing, reputation, likers, blockers) || this.isNotAllowedName(this.#profile(address));
  };

  #isDisliked(standing: Standing, reputation: number, likers: number, blockers: number): boolean {
    const { subscribers_count: subscribers = 0, postcnt, regdate } = standing;
    const flags = counts(standing.flags);
    const complaints = sum(flags.map(([, count]) => count));
    const isMostlyBlocked = blockers > 100 && blockers > subscribers;
    if (reputation < 100 && isMostlyBlocked && complaints > 50 && 2 * complaints > likers) return true;
    const isPopular = likers > 100 && blockers < 100;
    if (!isPopular && flags.some(([, count]) => count / (postcnt || 1) > 5)) return true;
    const weighted = sum(flags.map(([reason, count]) => (reason === SEVERE_REASON ? 3 * count : count)));
    const firstComplaints = sum(counts(standing.firstFlags).map(([, count]) => count));
    const isNewAccount = !regdate || Math.floor((Date.now() - timeOf(regdate)) / DAY_MS) <= 7;
    if (likers < firstComplaints && ((isNewAccount && weighted > 20) || firstComplaints > 20)) return true;
    return weighted > 20 && 2 * likers < weighted;
  }

  #profile = (address?: string | null) => this.platform.app.hsdk.userInfo.get(address);

  reputationBlockedMe = (address = this.#me(), threshold?: number): boolean =>
    this.itisme(address) && this.reputationBlocked(address, threshold);

  reputationBlockedNotMe = (address = this.#me(), threshold?: number): boolean =>
    address !== this.#me() && this.reputationBlocked(address, threshold);

  /** Returns the key of the text that replaces the comment, or false if the comment is shown. */
  hiddenComment = (comment: Comment): "hiddenCommentLabel" | "hiddenCommentLabelLink" | false => {
    const { address, message = "", scoreDown, blck_cnt_cmt: isBlocked } = comment;
    if (isBlocked) return "hiddenCommentLabel";
    if (address && address === this.#me()) return false;
    const { reputation } = this.#standing(address) ?? {};
    if (reputation === undefined) return false;
    if (reputation <= -0.5 && Number(scoreDown) >= 5) return "hiddenCommentLabel";
    const links = reputation < 20 ? (message.match(this.platform.linkPattern) ?? []) : [];
    return links.some((link) => !thislink(link)) && "hiddenCommentLabelLink";
  };

  canuseimagesincomments = (address = this.#me()): boolean => (this.#standing(address)?.reputation ?? 0) > 100;

  /** Older pages call this. It hides nothing. */
  scamcriteria = (_address?: string): boolean => false;

  /** Users with a low reputation may not give bad ratings. */
  upvotevalueblockcriteria = (value: number, address = this.#me()): boolean => {
    const profile = this.#profile(address);
    return Boolean(profile) && value <= 3 && profile!.reputation < 100;
  };
}
