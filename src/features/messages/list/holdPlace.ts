/**
 * Keeps the row in the middle of the view in its place, whatever loads, arrives or grows around it, and at the newest message
 * the end. The scroller needs `overflow-anchor: none`, else the browser corrects the place as well.
 */
import { readonly, ref, type Ref } from "vue";

export interface Place {
  /** The newest message is in view; what arrives next will be, too. */
  isAtEnd: Readonly<Ref<boolean>>;
  /** Pixels below the view. */
  fromEnd(): number;
  /** Index of the first row that ends below a height, counted from the top of the view. */
  rowAt(height: number): number;
  /** Brings a row to the middle, or its upper edge to a height. */
  show(row: Element, height?: number): void;
  showEnd(isSmooth?: boolean): void;
  /** The rows in sight, and those that somebody has scrolled over since it was asked last: the first of them and the last. */
  passedRows(): [first: number, last: number];
  /** Follows the newest messages no longer. */
  stay(): void;
  /** What grows next is this row: its upper edge stays, and the newest messages are followed no longer. */
  keep(row: Element): void;
  /** Right after rows have come or gone, for who needs the true place before the browser tells of the new size. */
  settle(): void;
  stop(): void;
}

/** So close to it counts as the end. */
const END = 30;
/** So much of a row, or of the view, has to be in sight. */
const SEEN = 0.3;

/** `rows` are the children of `list`; one without `data-mark` is held. `onChange` is called after every move and growth, and told how far somebody has scrolled. */
export function holdPlace(
  scroller: HTMLElement,
  list: HTMLElement,
  isNewestShown: () => boolean,
  onChange: (scrolledBy: number) => void,
): Place {
  let held: { row: Element; top: number } | undefined;
  let scrolled = 0;
  let height = 0;
  let passed = 0;
  const isAtEnd = ref(true);
  const fromEnd = () => scroller.scrollHeight - scroller.clientHeight - scroller.scrollTop;
  /** Measured from the lower edge, which stays when a keyboard or the composer takes some of the height. */
  const topOf = (row: Element) => row.getBoundingClientRect().top - scroller.getBoundingClientRect().bottom;

  function rowAt(height: number): number {
    const y = scroller.getBoundingClientRect().top + height;
    let [low, high] = [0, list.children.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (list.children[middle].getBoundingClientRect().bottom <= y) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  /** Lines between the messages come and go. */
  function middleRow(): Element | null {
    let row: Element | null = list.children[rowAt(scroller.clientHeight / 2)] ?? list.lastElementChild;
    while (row?.hasAttribute("data-mark")) row = row.nextElementSibling;
    return row;
  }

  function hold(row: Element | null): void {
    held = row ? { row, top: topOf(row) } : undefined;
    scrolled = scroller.scrollTop;
    height = scroller.clientHeight;
  }

  function settle(isScrolling: boolean): void {
    const isResized = scroller.clientHeight !== height; // when the keyboard goes, the browser scrolls by itself
    const movedBy = isScrolling && !isResized ? scroller.scrollTop - scrolled : 0; // not by this file
    passed += movedBy;
    if (isAtEnd.value && !isScrolling) scroller.scrollTop = scroller.scrollHeight;
    else if (!isAtEnd.value && held?.row.isConnected) {
      const moved = topOf(held.row) - held.top + scroller.scrollTop - scrolled; // by anything but scrolling
      if (Math.abs(moved) >= 0.5) scroller.scrollTop += moved;
    }
    // who follows the newest messages goes on with it while a gap before them keeps them out of the list
    if (isScrolling)
      isAtEnd.value = isAtEnd.value
        ? fromEnd() < END || scroller.scrollTop >= scrolled
        : isNewestShown() && fromEnd() < END;
    hold(middleRow());
    onChange(movedBy);
  }

  const onScroll = () => settle(true);
  scroller.addEventListener("scroll", onScroll, { passive: true });
  const sizes = new ResizeObserver(() => settle(false)); // after layout, before paint
  sizes.observe(scroller);
  sizes.observe(list.parentElement!, { box: "border-box" }); // its padding makes room for the emoji picker

  return {
    isAtEnd: readonly(isAtEnd),
    fromEnd,
    rowAt,
    show(row, height) {
      const { top, height: size } = row.getBoundingClientRect();
      const wanted = height ?? Math.max(0, (scroller.clientHeight - size) / 2);
      scroller.scrollTop += top - scroller.getBoundingClientRect().top - wanted;
      isAtEnd.value = isNewestShown() && fromEnd() < END;
      hold(row);
      onChange(0);
    },
    showEnd(isSmooth = false) {
      isAtEnd.value = true; // also on the way: what grows now would end the movement, and then leads there at once
      if (isSmooth) scroller.scrollTo({ top: scroller.scrollHeight, behavior: "smooth" });
      else settle(false);
    },
    passedRows() {
      const area = scroller.getBoundingClientRect();
      const isSeen = (row: Element) => {
        const { top, bottom, height } = row.getBoundingClientRect();
        return Math.min(bottom, area.bottom) - Math.max(top, area.top) >= SEEN * Math.min(height, area.height);
      };
      let [first, last] = [rowAt(0), Math.min(rowAt(area.height), list.children.length - 1)];
      if (first < last && !isSeen(list.children[first])) first++;
      if (first < last && !isSeen(list.children[last])) last--;
      if (passed > 0) first = rowAt(-passed);
      else if (passed < 0) last = Math.max(last, rowAt(area.height - passed) - 1); // the edge cut the next one
      passed = 0;
      return [first, last];
    },
    stay: () => void (isAtEnd.value = false),
    keep(row) {
      isAtEnd.value = false;
      hold(row);
    },
    settle: () => settle(false),
    stop() {
      scroller.removeEventListener("scroll", onScroll);
      sizes.disconnect();
    },
  };
}
