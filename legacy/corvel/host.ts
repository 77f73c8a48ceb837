/** What the platform object uses of the application that makes it, which belongs to the page. */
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
  /** In place of the step that shows now. */
  replaceState?: boolean;
  handler?: boolean;
  /** Names of this one among its like. */
  eid?: string;
  mid?: string;
  _id?: string;
  key?: string;
  /** Where it is shown, if not in a window. */
  el?: Elements;
  animation?: false;
  essenseData?: object;
  /** Gets what has been opened: the component comes second. */
  clbk?(opened?: any, component?: Opened): void;
}

/** A component that is there now. */
export interface Opened {
  el?: Elements;
  /** Its window, if it has one. */
  container?: { close?(): void };
  destroy?(): void;
}

type Listeners = Record<string, () => void>;

/** Shows a video, here or beside the page. */
interface Player {
  playing?: boolean;
  el?: HTMLElement;
  pause?(): void;
}

/** What phones offer. */
interface PhoneServices {
  vibration?: { small(): void };
  /** `status` names its style; there is an operation for each. */
  statusbar?: { show(): void; hide(): void; background?(): void; gallerybackground?(): void; status?: string };
  keyboard?: { style(): void };
  pip?: { enabled?: boolean; supported(): Promise<boolean>; enable(element?: HTMLElement): unknown };
  /** Keeps the device awake, or no longer. */
  unsleep?(isAwake: boolean): void;
  backgroundMode?(isOn: boolean, kind?: string): void;
  audiotoggle?(): void;
  /** Gives the position of the label that is chosen. */
  menu?(labels: string[]): Promise<number>;
  /** Pictures are chosen in a component of the application. */
  supportimagegallery?(): boolean;
  /** The gesture that loads the page anew. */
  reload?: { destroyparallax(): void; initdestroyparallaxAuto(): void };
}

interface Category {
  path: string;
  parent?: Category;
  canCreateItem(): boolean;
  /** Markup. */
  htmlpath(): string;
}

export interface Host extends PlatformApp {
  options: PlatformApp["options"] & {
    /** Names this installation. */
    device?: string;
    /** Host of the application's site. */
    url?: string;
    successHandler?(news: { online: true }): void;
    peertubeServer?: string;
    peertubeCreds?: { client_id?: string; client_secret?: string };
  };
  api: Api;
  /** The queue: made before the platform object, it outlives sign-outs. */
  Actions: Actions;
  hsdk: hSDK;
  platform: Platform;
  user: {
    address: { value: string | null };
    /** Bytes of the signed-in user's keys. */
    key: { value: Uint8Array | null };
    private: { value: Uint8Array | null };
    keys: (() => KeyPair) | null;
    data?: { id?: unknown };
    /** Of a private key or a recovery phrase. */
    keysPairFromPrivate(text: string): KeyPair | null | undefined;
    /** Tells whether somebody is signed in. */
    isState(done: (isSignedIn: boolean) => void): void;
    /** The chain knows the account. */
    validate?: boolean;
    features?: { telegram?: 0 | 1 };
    getstate?(): number;
    signature?(scope?: string): unknown;
  };
  localization: {
    key: string;
    e(key: string, values?: unknown): string;
    /** The languages. */
    available?: Record<string, { name: string }>;
    findByName?(name: string): { key: string } | undefined;
    set?(key: string): void;
  };
  /** `protocol`: the scheme of the site's links. */
  meta?: { fullname?: string; protocol?: string; blockexplorer?: string };
  /** Without goods and coins, as some shops of applications ask. */
  nuvotdisable?: boolean;
  paidsubscriptiondisable?: boolean;
  nav: {
    api: {
      load(request: PageRequest): void;
      go(request: PageRequest): void;
      /** Opens the links in an element within the application, and tells when one was followed. */
      links(unused: null, element: Elements, followed?: () => void): void;
      history: { removeParametersFromHref(href: string, names: string[]): string };
    };
    current?: { href?: string; completeHref?: string };
    /** Open windows by name. */
    wnds?: Record<string, unknown>;
    /** The last pages, the newest first. */
    backManager?: { chain: { href: string }[] };
    /** Of the page's address. `isReplaced`: the step back leads to where it led before. */
    addParameters(parameters: Record<string, string>, isReplaced?: boolean): void;
    removeParameters(names: string[], isReplaced?: boolean): void;
    get?: { href(): string; pathnameSearch?(): string };
    /** Drops what the next page was to get. */
    forget?(): void;
    clbks?: { history?: { navigation?(): void } };
  };
  /** The application has shown its first page. */
  appready?: boolean;
  /** Laid out for a small screen. */
  mobileview?: boolean;
  /** Authors may earn with their posts, and pay to have them shown. */
  monetization?: boolean;
  boost?: boolean;
  /** The site's pages, by their names. */
  map?: Record<string, { uri?: string; href?: string }>;
  store?: {
    /** An amount of a currency, as coins. */
    cash: { toBTC(amount: unknown, currency: string, isShort: true): unknown };
    categories: { find(path: string): Category | undefined };
  };
  /** The user may let videos come straight from other users. */
  canuseip?: boolean | (() => boolean);
  television?: boolean;
  /** The application is there for its curators only. */
  curation?(): boolean;
  /** What went wrong since it was last cleared. */
  errors?: { state: object; clear(): void };
  Logger?: { error(entry: object): void; info?(entry: object): void };
  reload?(options: { clbk(): void }): void;
  initApplications?(): void;
  /** Who has brought the user here. */
  ref?: string;
  setref?(address: string): void;
  /** A date as "5 minutes ago". */
  reltime?(date: Date): string;
  /** Windows of the application lie in `windows`. */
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
  /** Pixels that are covered at the top. */
  margintop?: number;
  /** Called when the page scrolls or changes its size. */
  events?: Record<"scroll" | "resize", Listeners>;
  /** In pixels. */
  width?: number;
  height?: number;
  lastScrollTop?: number;
  /** Whether posts can be kept, with their media on a device. */
  savesupported?(): boolean;
  savesupportedForBrowser?(): boolean;
  /** Told whether the chat covers the page. */
  chatposition?(isShown: boolean): void;
  modules?: Partial<Record<"menu" | "bnavigation", { module?: { restart?(): void } }>>;
  mobile?: PhoneServices;
  playingvideo?: Player | null;
  /** Of a video that goes on beside the page. */
  pipwindow?: Player | null;
  peertubeHandler?: VideoServers;
  /** The desktop shell's player, which also shares what is saved. */
  P2Pvideo?: new (app: Host) => object;
  p2pvideo?: object;
  /** Takes a data URL and gives the picture's address. */
  imageUploader?: { upload(picture: { base64: string }): Promise<string> };
  /** Texts that are kept for an account. */
  settings?: {
    set(address: string, name: string, text: string): void;
    get(address: string, name: string): string | null;
  };
  /**
   * Where pushes come from. Before the host forgets a user's key it calls `revokeall` of `platform.firebase`: else they go on
   * until the next user gets some.
   * Each installation needs a `device` of its own, since that ends the pushes of the whole device.
   */
  pushClient?: PushClient;
  /** The page's own requests to the platform's site. */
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
  /** Mini-applications. */
  apps?: {
    /** Tells them what has changed. */
    emit?(event: string, data: object): void;
    isApplicationLink(link: string): { url: string } | undefined;
    get: { applicationAny(info: object): Promise<{ meta: object; application: object } | undefined> };
  };
}
