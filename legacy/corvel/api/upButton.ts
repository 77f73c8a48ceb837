/** Leads back to the top of the page. */
import { makeid } from "#entities/platform/lib/random";
import { icon } from "../../toolkit/dialog";
import { elementFrom, markup, Markup } from "../../toolkit/markup";
import { elementsOf, type Elements } from "../../toolkit/selection";
import type { Host } from "../host";

interface UpButtonSettings {
  class?: string;
  /** Markup. */
  icon?: string;
  text?: string;
  /** In a wide window, in pixels. */
  top?(): number;
  /** From where on it counts. */
  scrollTop?: number;
  click?(isActive: boolean): void;
}

const WIDE = 1280;
const SETTLED_MS = 200;

export function upButton(app: Host, el: Elements, settings: UpButtonSettings = {}) {
  const id = makeid();
  const [place] = elementsOf(el);
  const sign = settings.icon ? new Markup(settings.icon) : icon("fas fa-chevron-up");
  const text = settings.text ?? app.localization.e("tothetop");
  const button = elementFrom(
    markup`<button type="button" class="upbutton ${settings.class}" aria-label="${text}"><div class="full"><table><tr><td>${sign}</td><td>${text}</td><td class="likeicon"></td></tr></table></div><div class="mini">${sign}</div></button>`,
  );
  const modeNow = () => {
    const [frame] = elementsOf(app.el?.window);
    return (frame?.clientWidth ?? innerWidth) > WIDE ? "full" : "mini";
  };
  let mode = modeNow();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isActive = () => button.classList.contains("active");

  function resized(): void {
    clearTimeout(timer);
    timer = setTimeout(() => {
      const next = modeNow();
      if (next !== mode) for (const side of ["right", "top", "bottom", "width"]) button.style.removeProperty(side);
      mode = next;
      if (mode === "full" && settings.top) button.style.top = `${settings.top()}px`;
    }, SETTLED_MS);
  }
  const scrolled = () =>
    void button.classList.toggle("active", (app.lastScrollTop ?? 0) >= (settings.scrollTop ?? 250));
  const pressed = () => (settings.click ? settings.click(isActive()) : app.actions?.scroll?.(0));

  const self = {
    init(): void {
      place.replaceChildren(button);
      if (app.events) Object.assign(app.events.scroll, { [id]: scrolled });
      if (app.events) Object.assign(app.events.resize, { [id]: resized });
      button.onclick = pressed;
      self.apply();
    },
    apply(): void {
      resized();
      scrolled();
    },
    destroy(): void {
      clearTimeout(timer);
      delete app.events?.scroll[id];
      delete app.events?.resize[id];
      place.replaceChildren();
    },
  };
  self.init();
  return self;
}
