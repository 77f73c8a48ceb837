/**
 * The older client's chat: a web component that a separate script defines. It gets the signed-in user's key, connects itself
 * by calling `link`, and is removed when the user signs out.
 */
import { hexEncode, parameters, rifticker } from "../../lib/index";
import { SwipeParallaxNew } from "../../toolkit/index";
import { callBack, type Done } from "../callbacks";
import type { Platform } from "../platform";
import type { ChatCore, ChatEvent } from "./core";
import { createElement, loadComponent, pipAttributes, setAttributes, viewAttributes } from "./element";
import { ChatNotifications } from "./notifications";
import { ChatScreen } from "./screen";

type Listeners<T> = Record<string, ((value: T) => void) | null | undefined>;

const page = globalThis as { _OpenApi?: boolean; matrixchat?: { destroy?(): void } };
const warn = (error: unknown) => console.warn("[corvel] chat:", error);

/**
 * A function, so that `destroy` can put fresh tables in place and drop all the listeners of the
 * last account.
 */
const noListeners = () => ({
  ALL_NOTIFICATIONS_COUNT: {} as Listeners<number>,
  NOTIFICATION: {} as Listeners<ChatEvent>,
  SHOWING: {} as Listeners<boolean>,
});

/**
 * `init` waits for the sign-in state and the script, then `#show` puts the element into the page.
 * The component answers with `link`, which sets `core`; before that, methods that need it do
 * nothing, return a default or fail. `destroy` undoes this and leaves the object ready for another
 * `init`.
 */
export class MatrixChat {
  readonly #platform: Platform;
  readonly #screen: ChatScreen;
  readonly notify: ChatNotifications;
  /** The element around the component. */
  el: HTMLElement | null = null;
  /**
   * `initing` covers the wait for the sign-in state, and `inited` starts once the script has
   * loaded, before the element is shown. `imported` survives `destroy`, as the script is needed
   * once per page.
   */
  inited = false;
  initing = false;
  imported = false;
  chatparallax: SwipeParallaxNew | null = null;
  clbks = noListeners();
  /** Set while the component is connected. */
  core?: ChatCore;
  /** The address or room that a link asks to open. It is kept until the chat is connected, even after another sign-in. */
  connectWith: string | null;
  joinRoom: string | null;
  #component?: Promise<void>;
  /** Replaced at each start and sign-out, so that a component that loads late isn't shown to the next account. */
  #mount?: object;
  /**
   * The request under way, which lets a repeated `connect` for the same target share its promise.
   */
  #opening?: { target: string; done: Promise<unknown> };
  #waiting: ((core: ChatCore) => void)[] = [];

  constructor(platform: Platform) {
    this.#platform = platform;
    this.#screen = new ChatScreen(platform, this);
    this.notify = new ChatNotifications(platform);
    const { connect, publicroom } = parameters() as Record<string, string | undefined>;
    this.connectWith = connect || null;
    // An address in the link takes precedence; the room is then ignored.
    this.joinRoom = (!connect && publicroom) || null;
  }

  /**
   * The flag is set when loading starts, so a second caller's `done` may run before the script is
   * there. Whoever needs the script must wait for `#component`, as `init` does.
   */
  import = (done?: Done): void => {
    if (this.imported) return done?.(null);
    this.imported = true;
    this.#component = loadComponent();
    this.#component.catch(warn);
    // `callBack` logs an error if it gets no callback. The empty one prevents a second message,
    // since the line above has logged it.
    callBack(this.#component, done ?? (() => {}));
  };

  /**
   * Loads the script ahead of time without creating the element. `done` is called in each case,
   * also when nothing has to be loaded.
   */
  importifneed = (done?: Done): void => {
    if (this.inited || this.initing || page._OpenApi) return done?.(null);
    this.#platform.app.user.isState((isSignedIn) => (isSignedIn ? this.import(done) : done?.(null)));
  };

  init = (): void => {
    const { app } = this.#platform;
    if (this.inited || this.initing || page._OpenApi || app.television) return;
    this.initing = true;
    // An empty object serves as a unique mark. After each wait `isCurrent` compares it, so a
    // sign-out or a newer start in between makes this one stop.
    const mount = {};
    this.#mount = mount;
    const isCurrent = () => this.#mount === mount;
    app.user.isState((isSignedIn) => {
      if (!isCurrent()) return;
      this.initing = false;
      const { reputationBlockedMe, myaccauntdeleted } = this.#platform.sdk.user;
      if (!isSignedIn || reputationBlockedMe() || myaccauntdeleted()) return;
      this.import();
      const start = () => {
        if (!isCurrent()) return;
        this.inited = true;
        const element = createElement(this.#platform);
        // Checked once more because `destroy` may run before the next frame.
        rifticker.add(() => isCurrent() && this.#show(element));
      };
      this.#component!.then(start).catch(() => {}); // `import` has logged the error
    });
  };

  /**
   * `done` doesn't wait for the chat: it runs as soon as `init` returns, usually before the script
   * has loaded. Use `wait` for a connected chat.
   */
  initcl = (done?: Done): void => {
    this.init();
    done?.(null);
  };

  #show(element: HTMLElement): void {
    const parent = document.querySelector("#matrix");
    if (!parent) return warn("the page has no element for it");
    // Set before the element is inserted, so that code the component calls during insertion finds
    // it.
    this.el = element;
    parent.replaceChildren(element); // the component may call `link` at once
    this.initevents();
    // If `link` has already run, this joins the request it started; if not, there is no `core` yet
    // and `link` will do it.
    this.#connectNow();
  }

  destroy = (): void => {
    const { connectWith, joinRoom } = this; // the component may call `unlink` when it is removed, which resets them
    // Makes `isCurrent` false for a start that is still waiting.
    this.#mount = undefined;
    if (this.el?.classList.contains("active")) this.#screen.backtoapp(); // unlocks scrolling of the page below
    this.chatparallax?.destroy();
    this.chatparallax = null;
    page.matrixchat?.destroy?.();
    this.#disconnect();
    this.el?.parentElement?.replaceChildren();
    this.el = null;
    this.inited = false;
    this.initing = false;
    this.clbks = noListeners();
    // Puts back what `unlink` may have cleared, so a link opened while signed out or under another
    // account is still followed after the next sign-in.
    Object.assign(this, { connectWith, joinRoom });
  };

  /**
   * May be called again after a change of layout: on desktop the swipe handler is removed, on
   * mobile an existing one is kept. The global listener is replaced, not doubled.
   */
  initevents = (): void => {
    const { el } = this;
    if (!el) return;
    this.clbks.NOTIFICATION.global = (event) => void this.notify.event(event);
    if (!this.#platform.app.mobileview) {
      this.chatparallax?.destroy();
      this.chatparallax = null;
    } else
      this.chatparallax ??= new SwipeParallaxNew({
        el,
        allowPageScroll: "vertical",
        directions: {
          left: {
            cancellable: true,
            restrict: true,
            trueshold: 30,
            // Checked when the swipe starts and again when it ends, since the chat's state may
            // change in between. Swipes that begin inside an element with its own swipes are left
            // to it.
            constraints: (event) => this.#mayLeave() && !event.composedPath().some(hasOwnSwipes),
            clbk: () => this.#mayLeave() && this.core?.backtoapp?.(),
          },
        },
      }).init();
  };

  /**
   * A component without `canback` may be left at any time; without a `core` there is nothing to
   * leave.
   */
  #mayLeave = (): boolean => Boolean(this.core && (!this.core.canback || this.core.canback()));

  /**
   * Does nothing before the element exists. No change is lost by that, as `createElement` reads
   * the current values.
   */
  #set(values: Record<string, string>): void {
    const element = this.el?.querySelector("matrix-element");
    if (element) setAttributes(element, values);
  }
  changeFcm = (): void => this.#set({ fcmtoken: this.#platform.fcmtoken ?? "" });
  changeTheme = (): void => this.#set({ ctheme: this.#platform.sdk.theme.current ?? "" });
  changeMobile = (): void => this.#set(viewAttributes(this.#platform.app));
  changePip = (): void => this.#set(pipAttributes(this.#platform.app));
  changeLocalization = (): void => this.#set({ localization: this.#platform.app.localization.key });

  /** Called by the component when it is ready. */
  link = (core: ChatCore): void => {
    const { app, ws } = this.#platform;
    const { apptochat, backtoapp, activeChange } = this.#screen;
    const isHidden = Boolean(app.mobileview);
    // The screen's functions are put on the component's object first, because `connect`, called at
    // the end, relies on `core.apptochat`.
    Object.assign(core, { apptochat, backtoapp, activeChange });
    // Must come before `sendBlockHeight`, which reads `this.core`.
    this.core = core;
    this.sendBlockHeight();
    core.hideOptimization(isHidden);
    core.hideInParent(isHidden);
    core.externalLink(this);
    for (const [message, name] of [
      ["new block", "matrixchat"],
      ["newblocks", "newsharesLenta"],
    ]) {
      // Stored under a fixed name, so linking again replaces the callback and doesn't add another.
      const kind = ws?.messages?.[message];
      if (kind) kind.clbks[name] = this.sendBlockHeight;
    }
    this.#updateNavigation();
    // `splice(0)` empties the list while handing it over, so nobody is called again at the next
    // `link`.
    for (const resolve of this.#waiting.splice(0)) resolve(core);
    this.#connectNow();
  };

  /**
   * Unlike `destroy`, this also forgets the address and room that were asked for.
   */
  unlink = (): void => {
    this.#disconnect();
    this.connectWith = null;
    this.joinRoom = null;
    this.#platform.app.chatposition?.(false);
    this.#updateNavigation();
  };

  #disconnect(): void {
    const { core } = this;
    // Cleared before the component is told, so if it calls `unlink` in return, there is no `core`
    // left to disconnect twice.
    this.core = undefined;
    this.#opening = undefined;
    delete this.#platform.ws?.messages?.["new block"]?.clbks.matrixchat;
    core?.destroyExternalLink();
  }

  sendBlockHeight = (): void => this.core?.update({ block: { height: this.#platform.currentBlock } });

  #updateNavigation(): void {
    const { modules, nav } = this.#platform.app;
    modules?.menu?.module?.restart?.();
    nav.clbks?.history?.navigation?.();
  }

  /** Opens the conversation or room that a link asked for. If there are both, the next call opens the room. */
  connect = (): Promise<unknown> | undefined => {
    const { core, connectWith, joinRoom } = this;
    const target = connectWith ?? joinRoom;
    if (!core || !target) return undefined;
    core.apptochat!();
    // The chat is brought to the front again, but the same target isn't requested a second time.
    if (this.#opening?.target === target) return this.#opening.done;
    const opened = connectWith ? core.connect(target) : core.joinRoom(target);
    // Runs after success and failure alike, so a failed request isn't repeated. The comparisons
    // protect a different target that was set in the meantime.
    const done = opened.finally(() => {
      if (this.#opening?.target === target) this.#opening = undefined;
      if (this.connectWith === target) this.connectWith = null;
      else if (this.joinRoom === target) this.joinRoom = null;
    });
    // Set in time, because `finally` runs its callback asynchronously even if the promise has
    // already settled.
    this.#opening = { target, done };
    return done;
  };
  #connectNow = (): void => void this.connect()?.catch(warn);

  /**
   * On mobile the chat has to be brought to the front together with the page; on desktop changing
   * its page is enough.
   */
  startchat = (address: string): void => {
    const link = `contact?id=${hexEncode(address)}`;
    if (this.#platform.app.mobileview) this.core?.apptochat!(link);
    else this.core?.gopage(link);
  };

  /**
   * Inside the `async` methods that call it, this throw becomes a rejected promise.
   */
  #requireCore(): ChatCore {
    if (!this.core) throw "matrixchat.core";
    return this.core;
  }

  /**
   * The chat opens before sharing begins. If sharing fails, the user is taken back to the app and
   * the error still reaches the caller.
   */
  async #openAndShare(share: (core: ChatCore) => Promise<unknown>): Promise<unknown> {
    const core = this.#requireCore();
    core.apptochat!();
    try {
      return await share(core);
    } catch (error) {
      core.backtoapp!();
      throw error;
    }
  }
  readonly shareInChat = {
    url: (roomId: string, url: string) => this.#openAndShare(({ mtrx }) => mtrx.shareInChat(roomId, { urls: [url] })),
  };
  readonly share = {
    object: (sharing: object) => this.#openAndShare((core) => core.share(sharing)),
    url: (url: string) => this.#openAndShare((core) => core.share({ urls: [url] })),
  };

  deactivateAccount = async (): Promise<unknown> => this.#requireCore().mtrx.deactivateAccount();
  /**
   * Without a room nothing is called and the empty `roomId` itself is returned.
   */
  transaction = (id: string, roomId?: string): unknown => roomId && this.core?.mtrx.transaction(roomId, id);
  update = (): void => this.core?.updateUser();
  getNotificationsCount = (): number => this.core?.getNotificationsCount() ?? 0;

  /** Returns true if the chat was open. */
  backtoapp = (): true | undefined => {
    // Does nothing when the chat is already hidden, so callers can use the answer to decide
    // whether going back has been dealt with.
    if (!this.core || this.core.hiddenInParent) return undefined;
    this.core.backtoapp!();
    return true;
  };

  /**
   * On mobile, being hidden in the parent decides; on desktop `isactive` does, which may be a
   * value or a function.
   */
  showed = (): boolean => {
    const { core } = this;
    if (!core) return false;
    if (this.#platform.app.mobileview) return !core.hiddenInParent;
    return Boolean(typeof core.isactive === "function" ? core.isactive() : core.isactive);
  };

  /**
   * Resolves at once if connected, otherwise at the next `link`. It never rejects, so it stays
   * pending if the chat doesn't start.
   */
  wait = (): Promise<ChatCore> =>
    new Promise((resolve) => (this.core ? resolve(this.core) : this.#waiting.push(resolve)));
}

/** Elements that handle swipes themselves, such as carousels. */
const hasOwnSwipes = (target: EventTarget): boolean =>
  target instanceof Element && Boolean(target.getAttribute("class")?.includes("noswipepnt"));
