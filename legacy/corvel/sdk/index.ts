/** The modules of the platform object: each keeps one kind of the older client's state. */
import { syncStorage } from "../../../src/entities/platform/syncStorage.ts";
import type { Platform } from "../platform.ts";
import { Address } from "./node/address.ts";
import { Addresses } from "./node/addresses.ts";
import { DesktopSettings } from "./node/desktopSettings.ts";
import { Exchanges } from "./node/exchanges.ts";
import { LinkPreviews } from "./node/linkPreviews.ts";
import { KeyPool } from "./node/pool.ts";
import { Node } from "./node/index.ts";
import { wallet } from "./node/wallet.ts";
import { Articles } from "./content/articles.ts";
import { NetworkStatistics } from "./content/broadcaster.ts";
import { Collections } from "./content/collections.ts";
import { ExternalLinks } from "./content/external.ts";
import { FaqLanguages } from "./content/faqLangs.ts";
import { Feed } from "./content/feed.ts";
import { Places } from "./content/geolocation.ts";
import { Jury } from "./content/jury.ts";
import { FeedMethod } from "./content/lentaMethod.ts";
import { LocalShares } from "./content/localshares.ts";
import { MiniApps } from "./content/miniapps.ts";
import { Payments } from "./content/payments.ts";
import { Registrations } from "./content/registrations.ts";
import { SharesObserver } from "./content/sharesObserver.ts";
import { Translate } from "./content/translate.ts";
import { Videos } from "./content/videos.ts";
import { Activity } from "./social/activity.ts";
import { Captcha } from "./social/captcha.ts";
import { Categories } from "./social/categories.ts";
import { Comments } from "./social/comments.ts";
import { Contents } from "./social/contents.ts";
import { AccountKeys } from "./social/keys.ts";
import { Likes } from "./social/likes.ts";
import { TagMemory } from "./social/memtags.ts";
import { MissedInformation } from "./social/missed.ts";
import { NewMaterials } from "./social/newmaterials.ts";
import { Notifications } from "./social/notifications.ts";
import { PaidSubscriptions } from "./social/paidsubscription.ts";
import { PostScores } from "./social/postscores.ts";
import { Recommendations } from "./social/recommendations.ts";
import { Search } from "./social/search.ts";
import { Tags } from "./social/tags.ts";
import { Theme } from "./social/theme.ts";
import { UiScale } from "./social/uiScale.ts";
import { Upvotes } from "./social/upvote.ts";
import { OwnAccount } from "./social/user.ts";
import { Users } from "./social/users.ts";
import { UserSettings } from "./social/usersettings.ts";
import { UserStates } from "./social/ustate.ts";

/** Nothing here fills it, but older pages look into it. */
class Unused {
  storage = {};
  forget = (): void => void (this.storage = {});
}

/**
 * Modules reach the platform, its host and each other when they are called, never in a constructor. `forget` drops what a
 * module knows of the account that was signed in.
 */
export const createSdk = (platform: Platform) => ({
  syncStorage,
  address: new Address(platform),
  addresses: new Addresses(platform),
  exchanges: new Exchanges(platform),
  node: new Node(platform),
  remote: new LinkPreviews(platform),
  system16: new DesktopSettings(platform),
  wallet,
  pool: new KeyPool(platform),
  theme: new Theme(platform),
  uiScale: new UiScale(platform),
  usersettings: new UserSettings(platform),
  keys: new AccountKeys(platform),
  user: new OwnAccount(platform),
  ustate: new UserStates(platform),
  notifications: new Notifications(platform),
  missed: new MissedInformation(platform),
  newmaterials: new NewMaterials(platform),
  users: new Users(platform),
  contents: new Contents(platform),
  paidsubscription: new PaidSubscriptions(platform),
  captcha: new Captcha(platform),
  categories: new Categories(platform),
  activity: new Activity(platform),
  recommendations: new Recommendations(platform),
  tags: new Tags(platform),
  memtags: new TagMemory(platform),
  search: new Search(platform),
  comments: new Comments(platform),
  postscores: new PostScores(platform),
  likes: new Likes(platform),
  upvote: new Upvotes(platform),
  localshares: new LocalShares(platform),
  videos: new Videos(platform),
  feed: new Feed(platform),
  collections: new Collections(platform),
  miniapps: new MiniApps(platform),
  jury: new Jury(platform),
  external: new ExternalLinks(platform),
  payments: new Payments(platform),
  broadcaster: new NetworkStatistics(),
  geolocation: new Places(),
  translate: new Translate(platform),
  faqLangs: new FaqLanguages(platform),
  registrations: new Registrations(platform),
  articles: new Articles(platform),
  sharesObserver: new SharesObserver(platform),
  lentaMethod: new FeedMethod(platform),

  accountsettings: new Unused(),
  usersl: new Unused(),
  userscl: new Unused(),
  posts: new Unused(),
});

export type Sdk = ReturnType<typeof createSdk>;
