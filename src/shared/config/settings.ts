/**
 * Everything that ties a built page to one network: hosts, ports, keys and public constants.
 *
 * `public/settings.js` runs before the application and may set any of these on `globalThis.settings`; what it leaves out
 * keeps the default below. Without that file the page does not start: see `app/checkSettings.ts`. Servers are named by host
 * (https and wss are meant) or by a full URL.
 */
export interface PlatformProxy {
  host: string;
  /** Port of the HTTP interface. */
  port: number;
  /** Port of the notification socket. */
  wss: number;
  /** Set to false for a proxy that speaks plain http and ws (a local network). */
  secure?: boolean;
}

export interface Settings {
  /** Home server whose name all user ids carry. */
  matrixHost: string;
  /** Further addresses of the same home server, tried when the first fails. */
  matrixMirrors: string[];
  /** Name in user ids ("@user:NAME"), when it is not the host of `matrixHost`. */
  matrixServerName: string;
  /** Public servers that tell a caller its own address (STUN): those near, and a few for everybody. Each has its URIs. */
  stunServers: { stun: string[][]; stunGlobal: string[][] };
  /**
   * The platform's proxies, in order of preference. Where there is but one, the user is asked about encryption
   * keys that somebody has changed.
   */
  proxies: PlatformProxy[];
  /** The platform's own site, and the picture service of its older client. */
  platformSite: string;
  pictureService: string;
  /** Where the social network shows people's pages. */
  socialSite: string;
  /** Server that takes profile pictures and shows them, and the key that an upload needs (32 hexadecimal digits). */
  imageHost: string;
  imageHostKey: string;
  /** Where pictures lie that are named without an address. */
  siteImages: string;
  /**
   * Hosts whose pictures show, with their subdomains, also of people whom the user does not know. No other host learns by those
   * who looks.
   */
  imageHosts: string[];
  /** Host that took over the videos and previews of closed video servers. */
  videoArchiveHost: string;
  /** Parts of picture addresses that have changed: the old one, the new one. */
  imageRewrites: [string, string][];
  /** Exchange that the older client's pages trade with. */
  exchangeService: string;
  /** Shows transactions of the chain to everybody. */
  blockExplorer: string;
  /** GIF search, and this application's key for it. */
  gifService: string;
  gifServiceKey: string;
  /** Pictures that join two emoji, and the address of the table of all pairs, as JSON. Without it a hundred are offered. */
  emojiPictures: string;
  emojiPairs: string;
  /**
   * REST interface of the tracker that takes bug reports (empty: none is taken), the repository there (OWNER/NAME), and its
   * web page. Nothing but reports may lie in that repository: whoever can write there could replace what is released.
   */
  issueTracker: string;
  issueRepository: string;
  issueRepositoryPage: string;
  /** Lets reports in, and every visitor can read it. Leave it empty when a relay in front of the tracker holds the key. */
  issueTrackerToken: string;
  /** Tells of the newest release for phones; its page, and that of the source code. */
  latestRelease: string;
  releasePage: string;
  sourcePage: string;
  /** Page of the application in the App Store. Empty while it isn't there. */
  appStorePage: string;
  /** Public address of this application: its invitations are links to here. */
  appSite: string;
  /** Sites on which an invitation can be shared. */
  shareSites: { telegram: string; whatsapp: string; x: string; facebook: string };
  /** This application's four-letter code in the platform. */
  platformAppCode: string;
  /** Hosts that are never fetched through Tor, with their subdomains: they refuse it, or it would be too slow. */
  directHosts: string[];
  /** Accounts whose profile names may contain the names of the platform and of its network. */
  reservedNameAddresses: string[];
  /** The platform's own account. The older client's pages show its announcements. */
  platformAccount: string;
  /** For the older client's pages: accounts that count as verified, that test it, and that test its chat. */
  verifiedAddresses: string[];
  testAddresses: string[];
  chatTestAddresses: string[];
  /** Words that no profile name may hold there, in lower-case Latin letters. */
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
  /** The 16 bytes that AES-CBC starts from for files and group messages. */
  fileCipherIv: number[];
  /** Salt of the keys that the older client makes of key texts, and the mark that begins the texts of its chats. */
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
// the built-in mirrors are of the built-in home server: people of another one would sign in there, and tell their passwords
if (serverUrl(settings.matrixHost) !== serverUrl(defaults.matrixHost))
  settings.matrixMirrors = globalThis.settings?.matrixMirrors ?? [];

export const isSetting = (name: string) => name in defaults;

/** The base URL of a server given by host or by full URL, without a slash at the end. */
export function serverUrl(server: string, scheme: "https" | "wss" = "https"): string {
  return (/^\w+:\/\//.test(server) ? server : `${scheme}://${server}`).replace(/\/+$/, "");
}
