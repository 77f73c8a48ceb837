/** Replaces links to the platform's site by live content: a component of the application, or an iframe without it. */
import { settings } from "#shared/config/settings";
import type { Host } from "../corvel/host";
import { hexDecode, hexEncode, makeid } from "../lib/index";
import { markup } from "./markup";

interface Additional {
  commentPs?: { commentid: string | null; parentid: string | null };
  node?: string | null;
  [other: string]: unknown;
}
type Opener = (id: string | null, element: Element, done: null, settings: object, additional: Additional) => void;
/** Called with true before the frame changes its size, and without arguments afterwards. Some callers pass true instead. */
type Resized = true | ((isBefore?: true) => void);

interface FrameResizer {
  (
    options: { checkOrigin: string[]; onBeforeResize(size: number): number; onResized(): void },
    frame: HTMLElement,
  ): unknown;
}

const page = globalThis as {
  HALVORAINSTANCE?: Host & { platform?: { hapi?: Record<string, Opener> } };
  halvoradomain?: string;
  project_config?: { referrer?: string };
  iFrameResize?: FrameResizer;
};
const site = () => page.halvoradomain || settings.platformSite;

const embedSettings = () =>
  hexEncode(JSON.stringify({ black: false, comments: "no", ref: page.project_config?.referrer ?? "" }));

function readSettings(hex: string): object {
  try {
    return JSON.parse(hexDecode(hex || "7B7D"));
  } catch {
    return { id: makeid() };
  }
}

/** The kind of content that a link shows, and its id. "lenta" is a single post. */
function targetOf({ pathname, searchParams }: URL): [action: string, id: string | null] {
  const value = (name: string) => searchParams.get(name) || null;
  const queryNames = { transaction: "stx", publicroom: "publicroom", connect: "connect" };
  for (const [action, name] of Object.entries(queryNames)) if (value(name)) return [action, value(name)];
  const post = value("s") ?? value("v");
  if (value("commentid")) return ["comment", post];
  if (post) return ["lenta", post];
  const channel = pathname.replace("/", "");
  return ["channel", channel === "author" ? value("address") : channel];
}

export class HVWIDGETS {
  /** Determines the action for a link. Its host is ignored. */
  url = (link: string) => {
    const address = new URL(link);
    const { searchParams } = address;
    const [action, id] = targetOf(address);
    const additional: Additional = {
      commentPs: { commentid: searchParams.get("commentid"), parentid: searchParams.get("parentid") },
      node: searchParams.get("node") || null,
    };
    return { action, id, p: embedSettings(), additional };
  };

  makefromurl = (element: HTMLElement, link: string, resized?: Resized, more?: Additional): boolean | undefined => {
    const seed = Math.floor(Math.random() * 100_000);
    const container = document.createElement("div");
    container.id = `halvora_${seed}`;
    element.replaceChildren(container);
    const { action, id, p, additional } = this.url(link);
    return this.make(seed, action, id, p, true, element, resized, { ...additional, ...more });
  };

  /** Uses a component only with `isFast` and if the application is there. Returns undefined for an iframe. */
  make = (
    seed: number,
    action: string,
    id: string | null,
    p: string,
    isFast?: boolean,
    container?: HTMLElement,
    resized?: Resized,
    additional: Additional = {},
  ): boolean | undefined => {
    const host = page.HALVORAINSTANCE;
    if (!host || !isFast) return this.#frame(seed, action, id, p, resized);
    const openers = host.platform?.hapi ?? {};
    const element = container?.querySelector(`#halvora_${seed}`);
    if (!element || !Object.hasOwn(openers, action)) return false;
    element.classList.add("openapihvra");
    openers[action](id, element, null, { ...readSettings(p), openapi: true, ...additional }, additional);
    return action !== "transaction" && !host.curation?.();
  };

  renders = {
    iframe: (seed: number, action: string, id: string | null, p: string): string => {
      const [what, which, how] = [action, id ?? "", p].map(encodeURIComponent);
      const address = `https://${site()}/openapi.html?action=${what}&id=${which}&embeddingSettigns=${how}`;
      return String(
        markup`<iframe id="halvora_iframe_${seed}" src="${address}" width="100%" scrolling="no" style="border: 0; margin: 0" loading="lazy" allow="autoplay; fullscreen"></iframe>`,
      );
    },
  };

  #frame(seed: number, action: string, id: string | null, p: string, resized?: Resized): undefined {
    const element = document.getElementById(`halvora_${seed}`);
    if (!element) return;
    element.innerHTML = this.renders.iframe(seed, action, id, p);
    const onResize = typeof resized === "function" ? resized : undefined;
    page.iFrameResize?.(
      {
        checkOrigin: [`https://${site()}`],
        onBeforeResize: (size) => {
          onResize?.(true);
          return size;
        },
        onResized: () => onResize?.(),
      },
      element.querySelector("iframe")!,
    );
  }
}
