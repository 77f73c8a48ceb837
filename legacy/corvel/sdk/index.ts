/** The modules of the platform object. Each has one part of the older client's state. */
import { syncStorage } from "#entities/platform/syncStorage";
import type { Platform } from "../platform";
import { Address } from "./node/address";
import { Addresses } from "./node/addresses";
import { DesktopSettings } from "./node/desktopSettings";
import { Exchanges } from "./node/exchanges";
import { LinkPreviews } from "./node/linkPreviews";
import { KeyPool } from "./node/pool";
import { Node } from "./node/index";
import { wallet } from "./node/wallet";
import { Articles } from "./content/articles";
import { NetworkStatistics } from "./content/broadcaster";
import { Collections } from "./content/collections";
import { ExternalLinks } from "./content/external";
import { FaqLanguages } from "./content/faqLangs";
import { Feed } from "./content/feed";
import { DevicePosition } from "./content/geolocation";
import { Jury } from "./content/jury";
import { FeedMethod } from "./content/lentaMethod";
import { LocalShares } from "./content/localshares";
import { MiniApps } from "./content/miniapps";
import { Payments } from "./content/payments";
import { Registrations } from "./content/registrations";
import { SharesObserver } from "./content/sharesObserver";
import { Translate } from "./content/translate";
import { Videos } from "./content/videos";
import { Activity } from "./social/activity";
import { Captcha } from "./social/captcha";
import { Categories } from "./social/categories";
import { Comments } from "./social/comments";
import { Contents } from "./social/contents";
import { AccountKeys } from "./social/keys";
import { Likes } from "./social/likes";
import { TagMemory } from "./social/memtags";
import { MissedInformation } from "./social/missed";
import { NewMaterials } from "./social/newmaterials";
import { Notifications } from "./social/notifications";
import { PaidSubscriptions } from "./social/paidsubscription";
import { PostScores } from "./social/postscores";
import { Recommendations } from "./social/recommendations";
import { Search } from "./social/search";
import { Tags } from "./social/tags";
import { Theme } from "./social/theme";
import { UiScale } from "./social/uiScale";
import { Upvotes } from "./social/upvote";
import { OwnAccount } from "./social/user";
import { Users } from "./social/users";
import { UserSettings } from "./social/usersettings";
import { UserStates } from "./social/ustate";

/** Nothing in this client uses these modules, but older pages read their `storage`. */
class Unused {
  storage = {};
  forget = (): void => void (this.storage = {});
}

/**
 * Modules use the platform, its host and other modules only in methods, never in their constructor. `forget` drops the data of
 * the account that has signed out.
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
  geolocation: new DevicePosition(),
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
