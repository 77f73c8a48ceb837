/** The hub of the older client: a page makes one after its node client, queue and client SDK, and starts it with `prepare`. */
import { makeid } from "#entities/platform/lib/random";
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import type { IpcBridge } from "../desktop/index";
import type { HTLS } from "../htls";
import { convertDate, dateToStr, dateToStrUTCSS, utcStrToDate } from "../lib/dates";
import { relayActions } from "./actionRelay";
import { resultFirst, type Done } from "./answer";
import { services } from "./api/index";
import { applications } from "./applications";
import { Graph } from "./bridge/chart";
import { Effects } from "./bridge/effects";
import { parseUrl } from "./bridge/links";
import { listeners } from "./bridge/listeners";
import { openers } from "./bridge/openers";
import { MatrixChat } from "./chat/index";
import { Cryptography } from "./cryptography/index";
import { getCallsOptions, type ActiveCall } from "./environment/calls";
import type { FocusListener } from "./environment/focus";
import { followLinks } from "./environment/links";
import { receiveShares } from "./environment/sharing";
import type { TitleManager } from "./environment/title";
import { ErrorHandlers } from "./errors";
import type { Host } from "./host";
import { mp } from "./money";
import { nodeChoice, type NodeRecord } from "./nodeChoice";
import type { Firebase } from "./notifications/pushTokens";
import type { WSn } from "./notifications/socket";
import { createSdk, type Sdk } from "./sdk/index";
import type { VisibilityEntry } from "./sdk/social/paidsubscription";
import { settingsCatalogue } from "./settingsCatalogue";
import { SiteRules } from "./siteRules";
import { autoUpdater } from "./start/desktopUpdates";
import { start } from "./start/index";
import { loadAll } from "./start/loadAll";
import { directdialog } from "./start/localNode";
import { acceptterms } from "./start/terms";
import { startUser } from "./start/user";
import { preparePeertubeServer } from "./start/videoServer";
import { screens } from "./ui/index";

const UPDATE_EVERY_MS = 600_000;

/** What other scripts may have brought. */
const page = globalThis as {
  nModule?: new (options: object) => unknown;
  IpcBridge?: typeof IpcBridge;
  HTLS?: typeof HTLS;
};

export class Platform extends SiteRules {
  readonly app: Host;
  readonly nodes: NodeRecord[] | null;
  readonly sdk: Sdk;
  readonly actions: Host["Actions"];
  readonly hsdk: Host["hsdk"];
  readonly cryptography: Cryptography;
  readonly matrixchat: MatrixChat;
  readonly state = nodeChoice(this);
  nodeid?: NodeRecord;
  readonly mp = mp;
  readonly errorHandler: ErrorHandlers["errorHandler"];
  readonly errorHandlerSimple: ErrorHandlers["errorHandlerSimple"];
  readonly errors: ErrorHandlers["errors"];
  /** Outside listeners of finished actions, by name. */
  readonly actionListeners: Parameters<typeof relayActions>[1] = {};
  /** Whether readers have paid authors, by their addresses. */
  readonly paidsubscriptionCache: Record<string, Record<string, VisibilityEntry>> = {};
  applications?: ReturnType<typeof applications>;
  readonly ipcbridge = page.IpcBridge && new page.IpcBridge().listen();
  readonly htls = page.HTLS && new page.HTLS();
  /** Renders the page's templates. */
  readonly sm?: unknown;

  /** The chain's height; 0 until a node has told it. */
  currentBlock = 0;
  /** Seconds that the chain is ahead of this device. */
  timeDifference?: number;
  /** The same for a local clock that is taken for UTC. */
  timeDifferenceTimeZone?: number;
  /** When a node or a new block last told them. */
  lasttimecheck: Date | null = null;
  lastblocktime: Date | null = null;

  readonly parseUrl = parseUrl;
  ws?: WSn;
  firebase?: Firebase;
  /** The device's token for pushes. */
  fcmtoken?: string;
  online?: boolean;
  /** The user looks at the page. */
  focus = true;
  focusListener?: FocusListener;
  titleManager?: TitleManager;
  activecall: ActiveCall | null = null;
  uicamerapreview: unknown = null;
  uimobilesearch: unknown = null;
  /** What the site's components, and scripts of the page, find here. */
  readonly objects = { graph: Graph };
  readonly clbks: ReturnType<typeof listeners>;
  readonly hapi: ReturnType<typeof openers>;
  readonly ui: ReturnType<typeof screens>;
  readonly effects: Effects;
  readonly api: ReturnType<typeof services>;

  preparing = false;
  preparingUser = false;
  /** Names the update that was last begun, as long as no other may begin. */
  updating: string | false = false;
  loadingWithErrors = false;
  /** The user may upload videos. */
  enablePeertube = false;
  #isReloading = false;
  /** End listeners, timers and sockets of the last start, and of its part for the user. */
  #started = new AbortController();
  #userStarted = new AbortController();

  constructor(app: Host, nodes: NodeRecord[] | null = null) {
    super();
    this.app = app;
    this.nodes = nodes;
    this.actions = app.Actions;
    this.hsdk = app.hsdk;
    const { ajax, user } = app;
    this.sm =
      page.nModule &&
      new page.nModule({ ajax, app, user, map: { id: "platformmodule" }, componentsPath: "components/" });
    this.#holdUpdates();
    relayActions(this, this.actionListeners);
    ({
      errors: this.errors,
      errorHandler: this.errorHandler,
      errorHandlerSimple: this.errorHandlerSimple,
    } = new ErrorHandlers(this));
    this.sdk = createSdk(this);
    this.cryptography = new Cryptography(this);
    this.matrixchat = new MatrixChat(this);
    this.clbks = listeners(this);
    this.hapi = openers(this);
    this.ui = screens(this);
    this.effects = new Effects(this);
    this.api = services(this);
    followLinks(this);
    autoUpdater(this);
    receiveShares(this);
    this.sdk.localshares.initclbk(() => {
      if (desktopIpc && app.P2Pvideo) app.p2pvideo = new app.P2Pvideo(app);
    });
  }

  __applications = () => applications(this);
  __getSettingsMeta = () => settingsCatalogue(this.app.localization.e);
  getCallsOptions = () => getCallsOptions(this);

  /** Whether the signed-in user tests the site. */
  istest = (): true | undefined => this.testaddresses.includes(this.app.user.address.value!) || undefined;

  // ---- the chain's clock ----

  /** In seconds. */
  currentTime = (date = new Date()): number => Math.floor(date.getTime() / 1000) + (this.timeDifference ?? 0);
  currentTimeSS = (): string => dateToStrUTCSS(new Date(Date.now() + (this.timeDifference ?? 0) * 1000));
  #localDate = (utc: string): Date => new Date(utcStrToDate(utc).getTime() - (this.timeDifference ?? 0) * 1000);
  convertUTCSS = (utc: string): string => convertDate(dateToStr(this.#localDate(utc)));
  convertUTCSSrel = (utc: string): string => this.app.reltime?.(this.#localDate(utc)) ?? this.convertUTCSS(utc);

  // ---- start ----

  prepare = (done?: Done): void => {
    this.#started.abort();
    this.#userStarted.abort();
    this.#started = new AbortController();
    resultFirst(start(this, this.#started.signal), done);
  };

  prepareUser = (done?: Done): void => {
    this.#userStarted.abort();
    this.#userStarted = new AbortController();
    resultFirst(startUser(this, this.#userStarted.signal), done);
  };

  directdialog = (proxy: Parameters<typeof directdialog>[1]): Promise<void> => directdialog(this.app, proxy);
  preparePeertubeServer = (): Promise<void> => preparePeertubeServer(this.app);
  acceptterms = (done?: () => void): void => acceptterms(this.app, done);

  /** What only those get who test it. */
  checkfeatures = (): void => {
    const { user } = this.app;
    const isChatTester = this.testchataddresses.includes(user.address.value!);
    user.features = { ...user.features, telegram: isChatTester ? 1 : 0 };
    this.enablePeertube = Boolean(this.istest());
    document.documentElement.classList.toggle("testaddress", this.enablePeertube);
  };

  hasErrors = (): boolean => Object.keys(this.app.errors?.state ?? {}).length > 0;

  /** Again from the beginning, for whoever is signed in now. */
  restart = (done?: Done): void => {
    this.app.errors?.clear();
    this.clear();
    this.app.user.isState(() => this.prepare(done));
  };

  /** With all that the page shows. */
  appstate = (done?: () => void): void => {
    if (this.#isReloading) return;
    this.#isReloading = true;
    this.loadingWithErrors = false;
    const end = () => {
      this.#isReloading = false;
      this.loadingWithErrors = this.hasErrors();
      done?.();
    };
    this.restart(() => (this.app.reload ? this.app.reload({ clbk: end }) : end()));
  };

  /** First mends a start that went wrong. */
  appstateclbk = (done?: () => void): void => {
    if (!this.loadingWithErrors) return done?.();
    this.appstate(() => done && setTimeout(done, 200));
  };

  /** Brings up to date what the user sees of himself and of the chain, at most every ten minutes. */
  update = (done?: () => void): void => {
    if (this.updating || this.preparing || this.preparingUser) return;
    this.#holdUpdates();
    const { node, user, ustate } = this.sdk;
    const loaders = { "own state": ustate.meUpdate, "own profile": user.meUpdate, time: node.get.time };
    void loadAll(loaders).then(done);
  };

  #holdUpdates(): void {
    const id = (this.updating = makeid());
    setTimeout(() => this.updating === id && (this.updating = false), UPDATE_EVERY_MS);
  }

  // ---- end ----

  /** Nothing of the account that was signed in stays. */
  clear = (isFast?: boolean): void => {
    this.#started.abort();
    this.#userStarted.abort();
    this.preparing = this.preparingUser = false;
    this.app.nav.forget?.();
    this.matrixchat.destroy();
    this.cryptography.forget();
    if (isFast) this.clearStorageFast();
    else this.clearStorage();
    this.app.peertubeHandler?.clear?.();
    desktopIpc?.send("update-badge");
    desktopIpc?.send("update-badge-tray");
    this.ws?.destroy();
    this.firebase?.stop();
    this.checkfeatures();
  };

  clearStorage = (): void => this.#forget([]);
  /** Keeps the people that the page knows. */
  clearStorageFast = (): void => this.#forget(["users", "usersl"]);

  #forget(kept: string[]): void {
    for (const [name, module] of Object.entries(this.sdk))
      if ("forget" in module && !kept.includes(name)) module.forget();
  }

  /** What the page counts and suggests. */
  clearlocal = (): void => {
    this.sdk.tags.storage.cloud = null;
    this.sdk.newmaterials.clear();
  };

  /** After a long absence: what has changed meanwhile is loaded anew. */
  clearStorageLight = (): void => {
    const { shares, transactions } = this.sdk.node;
    transactions.storage = {};
    shares.storage = shares.storage.trx ? { trx: shares.storage.trx } : {};
  };
}
