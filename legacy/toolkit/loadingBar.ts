interface BarColors {
  barColor?: string;
  lineColor?: string;
}
interface BarState {
  stopped?: boolean;
  value?: number;
}
interface BarWarning {
  type: "warning";
  text: string;
}

/** A progress bar that pauses on click. The page's styles draw it, based on the element's custom properties. */
export class LoadingBar implements BarState {
  readonly elem: HTMLElement;
  stopped?: boolean;
  value?: number;
  onStateChange?: (state: BarState) => void;
  onListenErrors?: (warning: BarWarning) => void;

  constructor(element: HTMLElement, colors?: BarColors) {
    this.elem = element;
    element.addEventListener("click", this.onClick);
    if (colors) this.setStyles(colors);
  }

  onClick = (): void => {
    this.toggleStateChange();
    const { stopped, value } = this;
    this.onStateChange?.({ stopped, value });
  };
  clearListenStateChange = (): void => this.elem.removeEventListener("click", this.onClick);
  listenStateChange = (listener: (state: BarState) => void): void => void (this.onStateChange = listener);
  listenErrors = (listener: (warning: BarWarning) => void): void => void (this.onListenErrors = listener);

  setValue = (value: number): void => {
    const warn = (text: string) => this.onListenErrors?.({ type: "warning", text });
    if (this.stopped) warn("Tried to set value when state is stopped");
    if (value > 100) warn("Tried to set value bigger than 100%");
    this.value = Math.min(value, 100);
    this.elem.style.setProperty("--percent", `${this.value}`);
  };

  setStyles = ({ barColor, lineColor }: BarColors): void => {
    if (barColor) this.elem.style.setProperty("--barColor", barColor);
    if (lineColor) this.elem.style.setProperty("--lineColor", lineColor);
  };

  toggleStateChange = (): void => (this.stopped ? this.setLoading() : this.setPaused());
  setPaused = (): void => this.#setStopped(true);
  setLoading = (): void => this.#setStopped(false);

  #setStopped(isStopped: boolean): void {
    this.stopped = isStopped;
    this.elem.setAttribute("data-loading", `${!isStopped}`);
  }
}
