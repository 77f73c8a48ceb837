/** A search box. It can show results while the user types, and runs a full search on Enter. */
import type { Host } from "../corvel/host";
import { makeid, rifticker, slowMade } from "../lib/index";
import { icon as glyph } from "./dialog";
import { elementFrom, markup, Markup } from "./markup";
import { elementsOf, forCaller, listen, type Elements } from "./selection";

type Bind = (results: Elements, controls: ResultControls) => void;
type Draw = (html?: string | null, bind?: Bind) => void;

interface ResultControls {
  openResults(): void;
  closeResults(): void;
  closeclickResults(event: Event): void;
  clear(): void;
}

interface BoxEvents {
  active(isActive: boolean): void;
  clear(): void;
  search(): void;
  showlast(): void;
  fastsearch(): void;
}

export interface SearchOptions {
  events?: {
    search?(value: string, done: () => void, box: BoxEvents, results: ResultControls): void;
    fastsearch?(value: string, done: Draw, event?: Event): void;
    /** Called with the cleared text, or with true if the user deleted it by typing. */
    clear?(value: string | true): void;
    /** Called when the user clicks on the icon of an empty box. */
    blank?(): void;
    blur?(value: string): void;
    active?(isActive: boolean): void;
  };
  /** The delay between typing and the fast search, in ms. With 0, each key starts it at once. */
  time?: number;
  /** Recent searches. */
  last?: { get(): unknown[]; tpl(list: unknown[], done: Draw): void };
  placeholder?: string;
  /** As HTML. */
  icon?: string;
  id?: string;
  class?: string;
  right?: boolean;
  /** Uses an editable element instead of an input. */
  collectresults?: boolean;
  /** The page removes the results itself. */
  closeByHtmlRemove?: boolean;
  clbk?(box: Elements): void;
  mobileSearch?: unknown;
  app?: Host;
}

const TYPING_DELAY_MS = 450;

class SearchBox {
  active = false;
  readonly #options: SearchOptions;
  readonly #events: NonNullable<SearchOptions["events"]>;
  #box?: HTMLElement;
  #isSearching = false;
  #isFastSearching = false;
  /** The id of the latest fast search. Answers to earlier ones are ignored. */
  #latestSearch = "";
  #typing?: ReturnType<typeof setTimeout>;

  constructor(element: Elements, options: SearchOptions) {
    this.#options = options;
    this.#events = options.events ?? {};
    this.#box = elementFrom(new Markup(this.template()));
    elementsOf(element)[0].replaceChildren(this.#box);
    this.#bind();
    options.clbk?.(forCaller(this.#box));
  }

  placeholder = (text: string): void => this.#field?.setAttribute("placeholder", text);
  getvalue = (): string => (this.#field as HTMLInputElement)?.value ?? this.#field?.textContent ?? "";
  setvalue = (value = ""): void => {
    this.#setText(value);
    this.#toggleClass("searchFilled", Boolean(value));
  };
  blur = (): void => this.#field?.blur();
  focus = (): void => this.#field?.focus();

  setactive = (isActive: boolean): void => {
    this.active = isActive;
    this.#events.active?.(isActive);
  };

  clear = (): void => {
    if (!this.#box) return;
    const value = this.getvalue();
    this.#controls.clear();
    this.#controls.closeResults();
    this.#events.clear?.(value);
  };

  hide = (): void => {
    this.#toggleClass("searchActive", false);
    this.#toggleClass("searchFilled", false);
    this.#controls.closeResults();
  };

  showlast = (): void => {
    const list = this.#options.last?.get();
    if (list?.length) this.#options.last!.tpl(list, this.#showResults);
  };

  destroy = (): void => {
    clearTimeout(this.#typing);
    document.documentElement.removeEventListener("click", this.#controls.closeclickResults);
    this.#box = undefined;
  };

  template = (): string => {
    const { id, placeholder = "Search", icon, class: names, right, collectresults } = this.#options;
    const name = id ?? this.#options.placeholder ?? "";
    const picture = icon ? new Markup(icon) : [glyph("fas fa-search"), glyph("fas fa-circle-notch fa-spin")];
    const field = collectresults
      ? markup`<div contenteditable="true" class="sminput" id="text" elementsid="sminputsearch_${name}" placeholder="${placeholder}"></div>`
      : markup`<input class="sminput" id="text" elementsid="sminputsearch_${name}" maxlength="400" type="text" autocomplete="off" autocorrect="off" autocapitalize="off" spellcheck="false" placeholder="${placeholder}">`;
    const parts = [
      markup`<button type="button" class="searchIconLabel tvfocusedopacity" elementsid="template_searchIconLabel_${name}" aria-label="Search">${picture}</button>`,
      markup`<div class="searchInputWrapper">${field}</div>`,
      markup`<div class="searchPanel"><div class="searchPanelWrapper"><button type="button" class="searchPanelItem tvfocusedopacity" event="clear" aria-label="Clear">${glyph("far fa-times-circle")}</button></div></div>`,
    ];
    return String(
      markup`<div class="search ${names} ${right && "right"}"><div class="searchInput"><div class="searchInputIcon">${right ? parts.toReversed() : parts}</div></div><div class="searchFastResultWrapper customscroll"></div></div>`,
    );
  };

  readonly #controls: ResultControls = {
    openResults: () => {
      if (!this.#box || this.#box.classList.contains("fastSearchShow")) return;
      this.#toggleClass("fastSearchShow", true);
      if (!this.#options.closeByHtmlRemove)
        document.documentElement.addEventListener("click", this.#controls.closeclickResults);
    },
    closeResults: () => {
      document.documentElement.removeEventListener("click", this.#controls.closeclickResults);
      this.#toggleClass("fastSearchShow", false);
    },
    closeclickResults: ({ target }) => {
      if (!this.#box?.contains(target as Node)) this.#controls.closeResults();
    },
    clear: () => {
      this.setvalue();
      this.#toggleClass("searchActive", false);
    },
  };

  get #field(): HTMLElement | null | undefined {
    return this.#box?.querySelector<HTMLElement>(".sminput");
  }
  #setText(value: string): void {
    const field = this.#field;
    if (field instanceof HTMLInputElement) field.value = value;
    else if (field) field.textContent = value;
  }
  #toggleClass(state: string, isOn: boolean): void {
    this.#box?.classList.toggle(state, isOn);
  }

  readonly #showResults: Draw = (html, bind) => {
    const results = this.#box?.querySelector(".searchFastResultWrapper");
    if (!results || !html) return;
    results.innerHTML = html;
    this.#controls.openResults();
    bind?.(forCaller(results), this.#controls);
  };

  readonly #search = (): void => {
    clearTimeout(this.#typing);
    const end = () => {
      this.#latestSearch = "";
      this.#isSearching = false;
      this.#controls.closeResults();
    };
    end();
    const value = this.getvalue();
    const { search } = this.#events;
    if (!value || !search) return;
    this.#isSearching = true;
    this.#toggleClass("searchActive", true);
    const { setactive: active, clear, showlast } = this;
    const box = { active, clear, showlast, search: this.#search, fastsearch: () => this.#searchFast() };
    const done = () => {
      end();
      this.#toggleClass("searchActive", false);
    };
    search(value, done, box, this.#controls);
  };

  #searchFast(event?: Event): void {
    if (!this.#box) return;
    const value = this.getvalue();
    const { fastsearch, clear } = this.#events;
    if (value && fastsearch && !this.#isSearching) {
      const id = (this.#latestSearch = makeid());
      this.#isFastSearching = true;
      this.#toggleClass("searchActive", true);
      const show: Draw = (html, bind) => {
        if (this.#latestSearch !== id || this.#isSearching || !this.getvalue()) return;
        this.#isFastSearching = false;
        this.#toggleClass("searchActive", false);
        this.#showResults(html, bind);
      };
      fastsearch(value, show, event);
    }
    this.#toggleClass("searchFilled", Boolean(value));
    if (value) return;
    this.#controls.closeResults();
    if (this.#isFastSearching) this.#toggleClass("searchActive", false);
    this.showlast();
    clear?.(true);
  }

  #bind(): void {
    const field = this.#field!;
    const { blank, blur } = this.#events;
    if (field instanceof HTMLInputElement) {
      listen(field, "keyup", (event) => {
        if ((event as KeyboardEvent).key === "Enter" || (event as KeyboardEvent).keyCode === 13) {
          event.stopPropagation();
          event.preventDefault();
          return this.#search();
        }
        const { time = TYPING_DELAY_MS } = this.#options;
        if (time) this.#typing = slowMade(() => this.#searchFast(event), this.#typing, time);
        else this.#searchFast(event);
      });
      listen(field, "focus", () => {
        this.setactive(true);
        if (this.getvalue()) this.#searchFast();
        else this.showlast();
      });
      listen(field, "blur", () => blur?.(this.getvalue()));
    }
    this.#box!.querySelector(".searchIconLabel")!.addEventListener("click", () => {
      if (blank && !this.getvalue()) blank();
      else this.#search();
    });
    this.#box!.querySelector(".searchPanelItem")!.addEventListener("click", this.clear);
  }
}

/** Older pages call this with `new`. */
export function search(element: Elements, options: SearchOptions = {}): SearchBox {
  return new SearchBox(element, options);
}

/** On phones, shows a button that opens a separate search page. */
export function mobsearch(element: Elements, options: SearchOptions = {}): SearchBox | null {
  const { mobileSearch, app, icon, placeholder } = options;
  if (!mobileSearch || !app) return search(element, options);
  const button = elementFrom(
    markup`<button type="button" class="mobsearch tvfocusedopacity">${icon ? new Markup(icon) : placeholder}</button>`,
  );
  button.addEventListener("click", () => app.platform.ui.mobilesearch(options));
  rifticker.add(() => elementsOf(element)[0].replaceChildren(button));
  return null;
}
