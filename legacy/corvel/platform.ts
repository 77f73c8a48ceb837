/** The main object of the older client. A page creates it after the node client, the queue and the SDK, and calls `prepare`. */
import { makeid } from "#entities/platform/lib/random";
import { desktopIpc } from "#entities/platform/node/desktop/ipc";
import type { IpcBridge } from "../desktop/index";
import type { HTLS } from "../htls";
import { convertDate, dateToStr, dateToStrUTCSS, utcStrToDate } from "../lib/dates";
import { notifyOfActions } from "./actionRelay";
import { callBack, type Done } from "./callbacks";
import { createServices } from "./api/index";
import { listApplications } from "./applications";
import { Graph } from "./components/chart";
import { Effects } from "./components/effects";
import { parseUrl } from "./components/videoLinks";
import { createListeners } from "./components/listeners";
import { createOpeners } from "./components/openers";
import { MatrixChat } from "./chat/index";
import { Cryptography } from "./cryptography/index";
import { getCallsOptions, type ActiveCall } from "./environment/calls";
import type { FocusListener } from "./environment/focus";
import { openExternalLinks } from "./environment/links";
import { receiveSharedContent } from "./environment/receivedShares";
import type { TitleManager } from "./environment/title";
import { ErrorHandlers } from "./errors";
import type { Host } from "./host";
import { mp } from "./money";
import { createNodeChoice, type NodeRecord } from "./nodeChoice";
import type { Firebase } from "./notifications/pushTokens";
import type { WSn } from "./notifications/socket";
import { createSdk, type Sdk } from "./sdk/index";
import type { VisibilityEntry } from "./sdk/social/paidsubscription";
import { createSettingsCatalogue } from "./settingsCatalogue";
import { SiteRules } from "./siteRules";
import { offerShellUpdates } from "./start/desktopUpdates";
import { start } from "./start/index";
import { loadAll } from "./start/loadAll";
import { directdialog } from "./start/localNode";
import { acceptterms } from "./start/terms";
import { startUser } from "./start/user";
import { preparePeertubeServer } from "./start/videoServer";
import { createScreens } from "./ui/index";

const UPDATE_INTERVAL_MS = 600_000;

/** Published by other scripts of the page, if they are loaded. */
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
  readonly state = createNodeChoice(this);
  nodeid?: NodeRecord;
  readonly mp = mp;
  readonly errorHandler: ErrorHandlers["errorHandler"];
  readonly errorHandlerSimple: ErrorHandlers["errorHandlerSimple"];
  readonly errors: ErrorHandlers["errors"];
  /** Listeners for the user's own actions, by name. */
  readonly actionListeners: Parameters<typeof notifyOfActions>[1] = {};
  /** Whether a user has paid for an author's posts, by their addresses. */
  readonly paidsubscriptionCache: Record<string, Record<string, VisibilityEntry>> = {};
  applications?: ReturnType<typeof listApplications>;
  readonly ipcbridge = page.IpcBridge && new page.IpcBridge().listen();
  readonly htls = page.HTLS && new page.HTLS();
  /** Renders the page's templates. */
  readonly sm?: unknown;

  /** The chain's height, or 0 before a node has answered. */
  currentBlock = 0;
  /** Seconds by which the chain's clock is ahead of the device's. */
  timeDifference?: number;
  /** The time difference if the device's local time is taken for UTC. */
  timeDifferenceTimeZone?: number;
  /** When the height and the time difference were last updated. */
  lasttimecheck: Date | null = null;
  lastblocktime: Date | null = null;

  readonly parseUrl = parseUrl;
  ws?: WSn;
  firebase?: Firebase;
  /** The device's token for push notifications. */
  fcmtoken?: string;
  online?: boolean;
  /** Whether the page has the focus. */
  focus = true;
  focusListener?: FocusListener;
  titleManager?: TitleManager;
  activecall: ActiveCall | null = null;
  uicamerapreview: unknown = null;
  uimobilesearch: unknown = null;
  /** Classes for the site's components and other scripts. */
  readonly objects = { graph: Graph };
  readonly clbks: ReturnType<typeof createListeners>;
  readonly hapi: ReturnType<typeof createOpeners>;
  readonly ui: ReturnType<typeof createScreens>;
  readonly effects: Effects;
  readonly api: ReturnType<typeof createServices>;

  preparing = false;
  preparingUser = false;
  /** The id of the last update, while another one may not start yet. */
  updating: string | false = false;
  loadingWithErrors = false;
  /** Whether the user may upload videos. */
  enablePeertube = false;
  #isReloading = false;
  /** Each stops the listeners, timers and sockets of the last start: all of them, or those for the signed-in user. */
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
    this.#postponeUpdates();
    notifyOfActions(this, this.actionListeners);
    const handlers = new ErrorHandlers(this);
    this.errors = handlers.errors;
    this.errorHandler = handlers.errorHandler;
    this.errorHandlerSimple = handlers.errorHandlerSimple;
    this.sdk = createSdk(this);
    this.cryptography = new Cryptography(this);
    this.matrixchat = new MatrixChat(this);
    this.clbks = createListeners(this);
    this.hapi = createOpeners(this);
    this.ui = createScreens(this);
    this.effects = new Effects(this);
    this.api = createServices(this);
    openExternalLinks(this);
    offerShellUpdates(this);
    receiveSharedContent(this);
    this.sdk.localshares.initclbk(() => {
      if (desktopIpc && app.P2Pvideo) app.p2pvideo = new app.P2Pvideo(app);
    });
  }

  __applications = () => listApplications(this);
  __getSettingsMeta = () => createSettingsCatalogue(this.app.localization.e);
  getCallsOptions = () => getCallsOptions(this);

  /** Whether the signed-in user is a tester of the site. */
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
    callBack(start(this, this.#started.signal), done);
  };

  prepareUser = (done?: Done): void => {
    this.#userStarted.abort();
    this.#userStarted = new AbortController();
    callBack(startUser(this, this.#userStarted.signal), done);
  };

  directdialog = (proxy: Parameters<typeof directdialog>[1]): Promise<void> => directdialog(this.app, proxy);
  preparePeertubeServer = (): Promise<void> => preparePeertubeServer(this.app);
  acceptterms = (done?: () => void): void => acceptterms(this.app, done);

  /** Switches on the features that only testers get. */
  checkfeatures = (): void => {
    const { user } = this.app;
    const isChatTester = this.testchataddresses.includes(user.address.value!);
    user.features = { ...user.features, telegram: isChatTester ? 1 : 0 };
    this.enablePeertube = Boolean(this.istest());
    document.documentElement.classList.toggle("testaddress", this.enablePeertube);
  };

  hasErrors = (): boolean => Object.keys(this.app.errors?.state ?? {}).length > 0;

  /** Starts again with empty caches, for the account that is signed in now. */
  restart = (done?: Done): void => {
    this.app.errors?.clear();
    this.clear();
    this.app.user.isState(() => this.prepare(done));
  };

  /** Restarts, and then reloads the page's components. */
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

  /** Restarts only if the last start had errors. */
  appstateclbk = (done?: () => void): void => {
    if (!this.loadingWithErrors) return done?.();
    this.appstate(() => done && setTimeout(done, 200));
  };

  /** Updates the user's own data and the chain's time, at most every ten minutes. */
  update = (done?: () => void): void => {
    if (this.updating || this.preparing || this.preparingUser) return;
    this.#postponeUpdates();
    const { node, user, ustate } = this.sdk;
    const loaders = { "own state": ustate.meUpdate, "own profile": user.meUpdate, time: node.get.time };
    void loadAll(loaders).then(done);
  };

  #postponeUpdates(): void {
    const id = makeid();
    this.updating = id;
    setTimeout(() => {
      if (this.updating === id) this.updating = false;
    }, UPDATE_INTERVAL_MS);
  }

  // ---- end ----

  /** Stops everything and forgets the account's data. */
  clear = (isFast?: boolean): void => {
    this.#started.abort();
    this.#userStarted.abort();
    this.preparing = false;
    this.preparingUser = false;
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
  /** Keeps the loaded users. */
  clearStorageFast = (): void => this.#forget(["users", "usersl"]);

  #forget(kept: string[]): void {
    for (const [name, module] of Object.entries(this.sdk))
      if ("forget" in module && !kept.includes(name)) module.forget();
  }

  /** Forgets the suggested tags and the counts of new posts. */
  clearlocal = (): void => {
    this.sdk.tags.storage.cloud = null;
    this.sdk.newmaterials.clear();
  };

  /** After a long absence, posts and transactions are loaded again. */
  clearStorageLight = (): void => {
    const { shares, transactions } = this.sdk.node;
    transactions.storage = {};
    shares.storage = shares.storage.trx ? { trx: shares.storage.trx } : {};
  };
}
