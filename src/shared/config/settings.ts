/**
 * The settings of a network: hosts, ports, keys and public constants.
 *
 * `public/settings.js` runs before the application and may set any of these on `globalThis.settings`; the others keep the default
 * below. Without that file the page does not start: see `app/checkSettings.ts`. Servers are given as a host (with https or wss) or
 * as a full URL.
 */
export interface PlatformProxy {
  host: string;
  /** Port of the HTTP interface. */
  port: number;
  /** Port of the notification socket. */
  wss: number;
  /** False for a proxy of a local network, with plain http and ws. */
  secure?: boolean;
}

export interface Settings {
  /** The home server. Its name is part of all user ids. */
  matrixHost: string;
  /** Further addresses of the same home server, tried when the first fails. */
  matrixMirrors: string[];
  /** Name in user ids ("@user:NAME"), when it is not the host of `matrixHost`. */
  matrixServerName: string;
  /** STUN servers for calls: a list near the users, and a short one for all regions. Each server has one or more URIs. */
  stunServers: { stun: string[][]; stunGlobal: string[][] };
  /**
   * The platform's proxies, in order of preference. With a single one, changed encryption keys can't be verified, so the user is
   * asked about them.
   */
  proxies: PlatformProxy[];
  /** The platform's own site, and the picture service of its older client. */
  platformSite: string;
  pictureService: string;
  /** The site of the social network, with the profile pages of people. */
  socialSite: string;
  /** The server for profile pictures, and its key for uploads (32 hexadecimal digits). */
  imageHost: string;
  imageHostKey: string;
  /** The base URL of pictures that are given by file name only. */
  siteImages: string;
  /**
   * Hosts from which pictures of strangers may load, with their subdomains. A picture on any other host could reveal the user's IP
   * address to its owner.
   */
  imageHosts: string[];
  /** The host with the videos and previews of closed video servers. */
  videoArchiveHost: string;
  /** Changed parts of picture addresses, as pairs of old and new. */
  imageRewrites: [string, string][];
  /** The coin exchange on the older client's pages. */
  exchangeService: string;
  /** A public block explorer. */
  blockExplorer: string;
  /** GIF search, and this application's key for it. */
  gifService: string;
  gifServiceKey: string;
  /** Pictures that combine two emoji, and the URL of the table of all pairs, as JSON. Without that table, a hundred pairs are offered. */
  emojiPictures: string;
  emojiPairs: string;
  /**
   * The REST interface of the issue tracker for bug reports (empty: no reports), its repository (OWNER/NAME), and the repository's
   * web page. The repository must hold nothing but reports, since the token below is public.
   */
  issueTracker: string;
  issueRepository: string;
  issueRepositoryPage: string;
  /** The token for creating reports. Every visitor can read it. Leave it empty when a relay in front of the tracker adds it. */
  issueTrackerToken: string;
  /** The URL of the newest release for phones as JSON, its page, and the page of the source code. */
  latestRelease: string;
  releasePage: string;
  sourcePage: string;
  /** The application's page in the App Store, if any. */
  appStorePage: string;
  /** The public address of this application, for the links in invitations. */
  appSite: string;
  /** Sites on which an invitation can be shared. */
  shareSites: { telegram: string; whatsapp: string; x: string; facebook: string };
  /** This application's four-letter code in the platform. */
  platformAppCode: string;
  /** Hosts that are never requested through Tor, with their subdomains: they block Tor, or it would be too slow. */
  directHosts: string[];
  /** Accounts whose profile names may contain the names of the platform and of its network. */
  reservedNameAddresses: string[];
  /** The platform's own account. The older client's pages show its announcements. */
  platformAccount: string;
  /** For the older client's pages: accounts that count as verified, that test it, and that test its chat. */
  verifiedAddresses: string[];
  testAddresses: string[];
  chatTestAddresses: string[];
  /** Words that no profile name may contain on those pages, in lower-case Latin letters. */
  forbiddenNameWords: string[];
  /** Sites whose links to posts are recognised: the social network's, the platform's and this application's own. */
  postLinkHosts: string[];
  /** Video services whose links in posts can be played: their sites, players and preview pictures. */
  videoHosts: {
    youtube: string;
    youtubeShort: string;
    youtubePlayer: string;
    youtubePictures: string;
    vimeo: string;
    vimeoPlayer: string;
    vimeoPictures: string;
    bitchute: string;
    brighteon: string;
  };
  /** Salt of the message keys. All clients of one network must share this and the next two. */
  hcryptoSalt: string;
  /** Salt of the keys for files and group messages. */
  fileCipherSalt: string;
  /** The initialisation vector of AES-CBC for files and group messages, 16 bytes. */
  fileCipherIv: number[];
  /** Salt of the keys that the older client derives from key texts, and the marker at the start of its encrypted chat texts. */
  keyTextSalt: string;
  keyCheckMarker: string;
  /** Salt of the keys for the items of the older client's collections. */
  contentSalt: string;
}

const defaults: Settings = {
  matrixHost: "matrix.kavro.example",
  matrixMirrors: ["matrix-mirror.kavro.example"],
  matrixServerName: "",
  stunServers: {
    stun: [
      ["stun:stun.relay.example:80", "stun:stun.relay.example:443", "stun:stun.relay.example:3478"],
      ...Array.from({ length: 16 }, (_, i) => [`stun:stun${i + 1}.relay.example:3478`]),
      ["stun:global.relay.example:3478"],
      ["stun:stun.meetings.example:80"],
    ],
    stunGlobal: [
      ["stun:stun.meetings.example:80"],
      ["stun:stun.phones.example:3478"],
      ["stun:stun.video.example:3478"],
    ],
  },
  proxies: [
    { host: "proxy1.halvora.example", port: 8899, wss: 8099 },
    { host: "proxy2.halvora.example", port: 8899, wss: 8099 },
  ],
  platformSite: "halvora.example",
  socialSite: "merelin.example",
  pictureService: "pictures.halvora.example",
  imageHost: "images.halvora.example:8092",
  imageHostKey: "00000000000000000000000000000000",
  siteImages: "https://merelin.example/images/",
  imageHosts: ["merelin.example", "halvora.example", "kavro.example", "i.ytimg.com", "imgur.com"],
  videoArchiveHost: "video-archive.halvora.example",
  imageRewrites: [
    ["images.merelin.example:8092", "images.halvora.example:8092"],
    ["test.halvora.example", "halvora.example"],
  ],
  exchangeService: "exchange.halvora.example",
  blockExplorer: "explorer.halvora.example",
  gifService: "gifs.example",
  gifServiceKey: "",
  emojiPictures: "",
  emojiPairs: "",
  issueTracker: "api.source.example",
  issueRepository: "kavro/reports",
  issueRepositoryPage: "https://source.example/kavro/reports",
  issueTrackerToken: "",
  latestRelease: "https://api.source.example/repos/kavro/chat/releases/latest",
  releasePage: "https://source.example/kavro/chat/releases/latest",
  sourcePage: "https://source.example/kavro/chat",
  appStorePage: "",
  appSite: "https://kavro.example",
  shareSites: { telegram: "t.me", whatsapp: "wa.me", x: "x.com", facebook: "www.facebook.com" },
  platformAppCode: "kvro",
  directHosts: ["youtube.com", "googlevideo.com", "vimeo.com", "imgur.com", "i.ytimg.com"],
  reservedNameAddresses: [],
  platformAccount: "",
  verifiedAddresses: [],
  testAddresses: [],
  chatTestAddresses: [],
  forbiddenNameWords: [],
  postLinkHosts: ["merelin.example", "halvora.example", "kavro.example"],
  videoHosts: {
    youtube: "youtube.com",
    youtubeShort: "youtu.be",
    youtubePlayer: "www.youtube.com",
    youtubePictures: "i.ytimg.com",
    vimeo: "vimeo.com",
    vimeoPlayer: "player.vimeo.com",
    vimeoPictures: "vumbnail.com",
    bitchute: "bitchute.com",
    brighteon: "brighteon.com",
  },
  hcryptoSalt: "PGx4kW9mLq2hTz7vYc3nRb8fKd5sJw6aEu",
  fileCipherSalt: "quolb.vandesmire",
  fileCipherIv: [201, 7, 150, 88, 141, 63, 9, 117, 172, 45, 148, 96, 13, 189, 71, 154],
  keyTextSalt: "orvane",
  keyCheckMarker: "4071938265520417",
  contentSalt: "ture.valdo.mirem",
};

declare global {
  var settings: Partial<Settings> | undefined;
}

export const settings: Settings = { ...defaults, ...globalThis.settings };
// the default mirrors belong to the default home server: accounts of another server must not send their passwords there
if (serverUrl(settings.matrixHost) !== serverUrl(defaults.matrixHost))
  settings.matrixMirrors = globalThis.settings?.matrixMirrors ?? [];

export const isSetting = (name: string) => name in defaults;

/** The base URL of a server given by host or by full URL, without a slash at the end. */
export function serverUrl(server: string, scheme: "https" | "wss" = "https"): string {
  return (/^\w+:\/\//.test(server) ? server : `${scheme}://${server}`).replace(/\/+$/, "");
}
