/** A button that scrolls to the top of the page. */
import { makeid } from "#entities/platform/lib/random";
import { icon } from "../../toolkit/dialog";
import { elementFrom, markup, Markup } from "../../toolkit/markup";
import { elementsOf, type Elements } from "../../toolkit/selection";
import type { Host } from "../host";

interface UpButtonSettings {
  class?: string;
  /** As HTML. */
  icon?: string;
  text?: string;
  /** The position in a wide window, in pixels. */
  top?(): number;
  /** The scroll position from which the button is active. */
  scrollTop?: number;
  click?(isActive: boolean): void;
}

const WIDE_WINDOW = 1280;
const RESIZE_DELAY_MS = 200;

export function createUpButton(app: Host, el: Elements, settings: UpButtonSettings = {}) {
  const id = makeid();
  const [parent] = elementsOf(el);
  const symbol = settings.icon ? new Markup(settings.icon) : icon("fas fa-chevron-up");
  const text = settings.text ?? app.localization.e("tothetop");
  const button = elementFrom(
    markup`<button type="button" class="upbutton ${settings.class}" aria-label="${text}"><div class="full"><table><tr><td>${symbol}</td><td>${text}</td><td class="likeicon"></td></tr></table></div><div class="mini">${symbol}</div></button>`,
  );
  const currentMode = () => {
    const [frame] = elementsOf(app.el?.window);
    return (frame?.clientWidth ?? innerWidth) > WIDE_WINDOW ? "full" : "mini";
  };
  let mode = currentMode();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isActive = () => button.classList.contains("active");

  function onResize(): void {
    clearTimeout(timer);
    timer = setTimeout(() => {
      const next = currentMode();
      if (next !== mode) for (const side of ["right", "top", "bottom", "width"]) button.style.removeProperty(side);
      mode = next;
      if (mode === "full" && settings.top) button.style.top = `${settings.top()}px`;
    }, RESIZE_DELAY_MS);
  }
  const onScroll = () =>
    void button.classList.toggle("active", (app.lastScrollTop ?? 0) >= (settings.scrollTop ?? 250));
  const onClick = () => (settings.click ? settings.click(isActive()) : app.actions?.scroll?.(0));

  const self = {
    init(): void {
      parent.replaceChildren(button);
      if (app.events) Object.assign(app.events.scroll, { [id]: onScroll });
      if (app.events) Object.assign(app.events.resize, { [id]: onResize });
      button.onclick = onClick;
      self.apply();
    },
    apply(): void {
      onResize();
      onScroll();
    },
    destroy(): void {
      clearTimeout(timer);
      delete app.events?.scroll[id];
      delete app.events?.resize[id];
      parent.replaceChildren();
    },
  };
  self.init();
  return self;
}
