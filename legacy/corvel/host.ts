/** What the older client's application provides to the platform object. */
import type { KeyPair } from "#entities/platform/chain/index";
import type { Api, PlatformApp } from "#entities/platform/node/index";
import type { Actions } from "#entities/platform/queue/index";
import type { hSDK } from "../sdk/index";
import type { Elements } from "../toolkit/selection";
import type { PushClient } from "./notifications/pushTokens";
import type { Platform } from "./platform";
import type { VideoServers } from "./start/videoServer";

/** A page or component that the application shall open. */
export interface PageRequest {
  open: true;
  href?: string;
  id?: string;
  inWnd?: boolean;
  history?: boolean;
  /** Replaces the current entry of the browser's history. */
  replaceState?: boolean;
  handler?: boolean;
  /** Identifiers of this instance, for components that may be open several times. */
  eid?: string;
  mid?: string;
  _id?: string;
  key?: string;
  /** The element to show it in. Without one, it opens in a window. */
  el?: Elements;
  animation?: false;
  essenseData?: object;
  /** Called once it is open. */
  clbk?(opened?: any, component?: Opened): void;
}

/** An open component. */
export interface Opened {
  el?: Elements;
  /** Its window, if it has one. */
  container?: { close?(): void };
  destroy?(): void;
}

type Listeners = Record<string, () => void>;

/** A video player on the page or in a small window beside it. */
interface Player {
  playing?: boolean;
  el?: HTMLElement;
  pause?(): void;
}

/** Functions of the phone shell. */
interface PhoneServices {
  vibration?: { small(): void };
  /** `status` is the name of the method that sets the current style. */
  statusbar?: { show(): void; hide(): void; background?(): void; gallerybackground?(): void; status?: string };
  keyboard?: { style(): void };
  pip?: { enabled?: boolean; supported(): Promise<boolean>; enable(element?: HTMLElement): unknown };
  /** Keeps the device awake, or lets it sleep again. */
  unsleep?(isAwake: boolean): void;
  backgroundMode?(isOn: boolean, kind?: string): void;
  audiotoggle?(): void;
  /** Resolves with the index of the chosen label. */
  menu?(labels: string[]): Promise<number>;
  /** Whether the application has its own component for choosing pictures. */
  supportimagegallery?(): boolean;
  /** The pull-to-refresh gesture. */
  reload?: { destroyparallax(): void; initdestroyparallaxAuto(): void };
}

interface Category {
  path: string;
  parent?: Category;
  canCreateItem(): boolean;
  /** The path as HTML. */
  htmlpath(): string;
}

export interface Host extends PlatformApp {
  options: PlatformApp["options"] & {
    /** The id of this installation. */
    device?: string;
    /** The host of the application's site. */
    url?: string;
    successHandler?(state: { online: true }): void;
    peertubeServer?: string;
    peertubeCreds?: { client_id?: string; client_secret?: string };
  };
  api: Api;
  /** The action queue. It is created before the platform object and stays after a sign-out. */
  Actions: Actions;
  hsdk: hSDK;
  platform: Platform;
  user: {
    address: { value: string | null };
    /** The signed-in user's public key. */
    key: { value: Uint8Array | null };
    private: { value: Uint8Array | null };
    keys: (() => KeyPair) | null;
    data?: { id?: unknown };
    /** `text` is a private key or a recovery phrase. */
    keysPairFromPrivate(text: string): KeyPair | null | undefined;
    /** Calls back with whether a user is signed in. */
    isState(done: (isSignedIn: boolean) => void): void;
    /** Whether the account is registered on the chain. */
    validate?: boolean;
    features?: { telegram?: 0 | 1 };
    getstate?(): number;
    signature?(scope?: string): unknown;
  };
  localization: {
    key: string;
    e(key: string, values?: unknown): string;
    /** The available languages. */
    available?: Record<string, { name: string }>;
    findByName?(name: string): { key: string } | undefined;
    set?(key: string): void;
  };
  /** `protocol`: the scheme of the site's links. */
  meta?: { fullname?: string; protocol?: string; blockexplorer?: string };
  /** Hides goods and coins, as some app stores demand. */
  nuvotdisable?: boolean;
  paidsubscriptiondisable?: boolean;
  nav: {
    api: {
      load(request: PageRequest): void;
      go(request: PageRequest): void;
      /** Makes links in the element open within the application. `followed` is called when one is clicked. */
      links(unused: null, element: Elements, followed?: () => void): void;
      history: { removeParametersFromHref(href: string, names: string[]): string };
    };
    current?: { href?: string; completeHref?: string };
    /** Open windows by name. */
    wnds?: Record<string, unknown>;
    /** The last pages, the newest first. */
    backManager?: { chain: { href: string }[] };
    /** Parameters of the page's address. `isReplaced`: without a new entry in the browser's history. */
    addParameters(parameters: Record<string, string>, isReplaced?: boolean): void;
    removeParameters(names: string[], isReplaced?: boolean): void;
    get?: { href(): string; pathnameSearch?(): string };
    /** Discards the data that was prepared for the next page. */
    forget?(): void;
    clbks?: { history?: { navigation?(): void } };
  };
  /** Whether the application has shown its first page. */
  appready?: boolean;
  /** Whether the layout is the one for small screens. */
  mobileview?: boolean;
  /** Whether authors may earn with their posts. */
  monetization?: boolean;
  /** Whether authors may promote their posts. */
  boost?: boolean;
  /** The site's pages by name. */
  map?: Record<string, { uri?: string; href?: string }>;
  store?: {
    /** Converts an amount of a currency to coins. */
    cash: { toBTC(amount: unknown, currency: string, isShort: true): unknown };
    categories: { find(path: string): Category | undefined };
  };
  /** Whether videos may be loaded from other users directly, which shows them the user's IP address. */
  canuseip?: boolean | (() => boolean);
  television?: boolean;
  /** Whether the application runs in the mode for curators. */
  curation?(): boolean;
  /** The errors since the last `clear`. */
  errors?: { state: object; clear(): void };
  Logger?: { error(entry: object): void; info?(entry: object): void };
  reload?(options: { clbk(): void }): void;
  initApplications?(): void;
  /** The address of the user whose invitation link was followed. */
  ref?: string;
  setref?(address: string): void;
  /** Formats a date as in "5 minutes ago". */
  reltime?(date: Date): string;
  /** Main elements of the page. `windows` contains the application's windows. */
  el?: Partial<Record<"app" | "html" | "window" | "windows" | "camera", Elements>>;
  actions?: {
    offScroll(element?: Elements): void;
    onScroll(): void;
    optimize(): void;
    restore(): void;
    scroll?(top: number): void;
    scrollToTop?(): void;
    playingvideo?(player: null): void;
    pipwindow?(video: object): void;
  };
  /** Height of the area that is covered at the top, in pixels. */
  margintop?: number;
  /** Listeners for scrolling and for changes of the page's size. */
  events?: Record<"scroll" | "resize", Listeners>;
  /** In pixels. */
  width?: number;
  height?: number;
  lastScrollTop?: number;
  /** Whether posts can be saved, with their media on a device. */
  savesupported?(): boolean;
  savesupportedForBrowser?(): boolean;
  /** Called when the chat covers the page or no longer does. */
  chatposition?(isShown: boolean): void;
  modules?: Partial<Record<"menu" | "bnavigation", { module?: { restart?(): void } }>>;
  mobile?: PhoneServices;
  playingvideo?: Player | null;
  /** The video in the small window beside the page. */
  pipwindow?: Player | null;
  peertubeHandler?: VideoServers;
  /** The desktop shell's player, which also shares saved videos with other users. */
  P2Pvideo?: new (app: Host) => object;
  p2pvideo?: object;
  /** Uploads a data URL and resolves with the picture's address. */
  imageUploader?: { upload(picture: { base64: string }): Promise<string> };
  /** Texts that are stored for an account. */
  settings?: {
    set(address: string, name: string, text: string): void;
    get(address: string, name: string): string | null;
  };
  /**
   * The source of push notifications. Before the host forgets a user's key, it must call `revokeall` of `platform.firebase`:
   * otherwise the device still gets that user's notifications. `revokeall` ends all notifications for `options.device`, so
   * each installation needs its own id there.
   */
  pushClient?: PushClient;
  /** Sends the page's own requests to the platform's site. */
  ajax?: {
    run(request: { data: object; success(answer: any): void; fail(failure?: any): void }): void;
    api(request: {
      action: string;
      data: object;
      signature: boolean;
      success(answer: any): void;
      fail(failure?: any): void;
    }): void;
  };
  /** Mini-apps. */
  apps?: {
    /** Sends them an event. */
    emit?(event: string, data: object): void;
    isApplicationLink(link: string): { url: string } | undefined;
    get: { applicationAny(info: object): Promise<{ meta: object; application: object } | undefined> };
  };
}
