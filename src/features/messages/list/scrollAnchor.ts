/**
 * Scroll anchoring: the row in the middle of the viewport stays where it is, whatever loads, arrives or grows around it. At the newest
 * message, the list follows what arrives instead, down to the first unread message. The scroller needs `overflow-anchor: none`, else
 * the browser corrects the position as well.
 */
import { readonly, ref, type Ref } from "vue";

export interface ScrollAnchor {
  /** The list follows the newest messages. */
  isAtEnd: Readonly<Ref<boolean>>;
  /** Pixels below the viewport. */
  fromEnd(): number;
  /** Index of the first row that ends below a height, counted from the top of the viewport. */
  rowAt(height: number): number;
  lastVisibleRow(): number;
  /** False after rows were added or removed, until the position is corrected. */
  isSettled(): boolean;
  /** Scrolls a row to the middle of the viewport. With `mayFollow`, the list follows new messages if that is its end. */
  show(row: Element, mayFollow: boolean): void;
  /** Scrolls to the newest message, or to the first unread one if that would leave the viewport. */
  follow(isSmooth?: boolean): void;
  /** Keeps the upper edge of a row in place while the row grows. The list no longer follows the newest messages. */
  anchorTo(row: Element): void;
  /** Right after rows were added or removed, for callers that need the final position before the browser reports the new size. */
  settle(): void;
  stop(): void;
}

interface Options {
  /** Its children are the rows; one with `data-mark` comes and goes, and can't be the anchor. */
  list: HTMLElement;
  isNewestShown(): boolean;
  isNewestText(): boolean;
  firstUnreadRow(): Element | undefined;
  /** Called after every move and growth, with the distance that the user has scrolled. */
  onChange(scrolledBy: number): void;
}

/** Within this distance, the list counts as being at its end. */
const END = 30;
/** Distance between the upper edge and the first unread message when the list stops there. */
const UNREAD_TOP = 40;
/** A row counts as visible when this part of it is in the viewport, or when it covers this part of the viewport. */
const VISIBLE_PART = 0.3;
/** In pixels. A higher text takes a while to read, and so does one that doesn't fit into the viewport. */
const LONG_TEXT = 300;

export function createScrollAnchor(
  scroller: HTMLElement,
  { list, isNewestShown, isNewestText, firstUnreadRow, onChange }: Options,
): ScrollAnchor {
  // The list follows new messages (`isAtEnd`), has stopped at an unread one (`stopRow`, also the `chosenRow`), was placed by a jump or
  // by a message that grows (`chosenRow`), or was scrolled by the user (neither: the row in the middle is the anchor).
  let anchor: { row: Element; top: number } | undefined;
  /** Chosen by `show`, `follow` or `anchorTo`: the anchor until the user scrolls, while it is not above the viewport. */
  let chosenRow: Element | null = null;
  /** The unread message at which the list has stopped following, until the user scrolls. */
  let stopRow: Element | null = null;
  /**
   * The newest message when the list stopped following, if it was visible: the list follows again when the next one arrives. Not if it is
   * a long text: the user may be reading it.
   */
  let lastAtStop: Element | null = null;
  let scrollTop = 0;
  let height = 0;
  let contentHeight = 0;
  const isAtEnd = ref(true);
  const fromEnd = () => scroller.scrollHeight - scroller.clientHeight - scroller.scrollTop;
  const fromTop = (row: Element) => row.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
  /** Measured from the lower edge, which stays when a keyboard or the composer takes some of the height. */
  const fromBottom = (row: Element) => row.getBoundingClientRect().top - scroller.getBoundingClientRect().bottom;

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

  function messageFrom(row: Element | null): Element | null {
    while (row?.hasAttribute("data-mark")) row = row.nextElementSibling;
    return row;
  }

  const middleRow = () => messageFrom(list.children[rowAt(scroller.clientHeight / 2)] ?? list.lastElementChild);

  function lastVisibleRow(): number {
    const area = scroller.getBoundingClientRect();
    const last = Math.min(rowAt(area.height), list.children.length - 1);
    if (last < 1) return last;
    const { top, height } = list.children[last].getBoundingClientRect();
    return area.bottom - top >= VISIBLE_PART * Math.min(height, area.height) ? last : last - 1;
  }

  function setAnchor(): void {
    const isChosenInView = chosenRow?.isConnected && fromTop(chosenRow) + chosenRow.clientHeight > 0;
    const row = isChosenInView ? chosenRow : middleRow();
    anchor = row ? { row, top: fromBottom(row) } : undefined;
    scrollTop = scroller.scrollTop;
    height = scroller.clientHeight;
    contentHeight = scroller.scrollHeight;
  }

  /** Stops at the first unread message if the end is further down. The list then no longer follows new messages. */
  function scrollToNewest(behavior: ScrollBehavior = "instant"): void {
    const unread = firstUnreadRow();
    const [toEnd, toUnread] = [fromEnd(), unread ? fromTop(unread) - UNREAD_TOP : Infinity];
    scroller.scrollBy({ top: Math.min(toEnd, toUnread), behavior });
    if (toUnread >= toEnd - END) return;
    isAtEnd.value = false;
    chosenRow = unread!;
    stopRow = messageFrom(chosenRow);
    noteLastAtStop();
  }

  function noteLastAtStop(): void {
    const newest = list.lastElementChild!;
    const isNewestVisible = lastVisibleRow() === list.children.length - 1 && fromEnd() < scroller.clientHeight / 2;
    // in a high viewport, even a text of `LONG_TEXT` is a small part
    const longText = Math.max(scroller.clientHeight / 2, Math.min(LONG_TEXT, scroller.clientHeight - UNREAD_TOP));
    const isLongText = isNewestText() && newest.clientHeight > longText;
    lastAtStop = isNewestVisible && !isLongText ? newest : null;
  }

  /** A newer message has come, or a gap was found before the messages that were shown, or filled above them. */
  function mayFollowAgain(): boolean {
    if (!stopRow) return false;
    const hasNewer = !!lastAtStop?.isConnected && lastAtStop !== list.lastElementChild;
    const isReplaced = !stopRow.isConnected && !anchor?.row.isConnected; // not only one message deleted
    const unread = firstUnreadRow();
    return hasNewer || isReplaced || (!!unread && fromTop(unread) < 0);
  }

  function settle(isScrolling: boolean): void {
    // the browser scrolls by itself when the keyboard goes, and when the list gets shorter at its end
    const isResized = scroller.clientHeight !== height;
    const isAtBottom = Math.abs(fromEnd()) < 2; // on a zoomed page, it can be more than 1
    const isPulledUp =
      (isResized || scroller.scrollHeight < contentHeight) && scroller.scrollTop < scrollTop && isAtBottom;
    const scrolled = isPulledUp ? 0 : scroller.scrollTop - scrollTop;
    const scrolledBy = isScrolling && !isResized ? scrolled : 0; // by the user
    if (scrolledBy) {
      chosenRow = null;
      stopRow = null;
    }
    if (mayFollowAgain()) isAtEnd.value = true;
    const hasSpace = isPulledUp || scroller.clientHeight > height; // then more messages fit below the first unread one
    if (isAtEnd.value && !isScrolling) scrollToNewest();
    else if (!isAtEnd.value && anchor?.row.isConnected) {
      const moved = fromBottom(anchor.row) - anchor.top + scrolled; // by anything but scrolling
      if (Math.abs(moved) >= 0.5) scroller.scrollTop += moved;
    }
    if (!isAtEnd.value && hasSpace && stopRow && chosenRow?.isConnected) {
      scroller.scrollTop += Math.max(0, Math.min(fromEnd(), fromTop(chosenRow) - UNREAD_TOP));
      noteLastAtStop();
    }
    // while a gap keeps the newest messages out of the list, it still follows them
    if (isScrolling)
      isAtEnd.value = isAtEnd.value
        ? fromEnd() < END || scroller.scrollTop >= scrollTop
        : !chosenRow && isNewestShown() && fromEnd() < END;
    setAnchor();
    onChange(scrolledBy);
  }

  const onScroll = () => settle(true);
  scroller.addEventListener("scroll", onScroll, { passive: true });
  const sizes = new ResizeObserver(() => settle(false)); // after layout, before paint
  sizes.observe(scroller);
  const column = list.parentElement!;
  const observeColumn = () => sizes.observe(column, { box: "border-box" }); // its padding makes room for the emoji picker
  observeColumn();
  // When a row moves within the list, the list keeps its size, but a new observation always reports. Calling `settle` here would undo a
  // scroll whose event is still to come, and disturb a smooth one.
  const order = new MutationObserver(() => {
    sizes.unobserve(column);
    observeColumn();
  });
  order.observe(list, { childList: true });

  return {
    isAtEnd: readonly(isAtEnd),
    fromEnd,
    rowAt,
    lastVisibleRow,
    isSettled: () => scroller.scrollHeight === contentHeight,
    show(row, mayFollow) {
      scroller.scrollTop += fromTop(row) - Math.max(0, (scroller.clientHeight - row.clientHeight) / 2);
      const unread = firstUnreadRow();
      const wouldScrollBack = !!unread && fromTop(unread) < UNREAD_TOP;
      isAtEnd.value = mayFollow && isNewestShown() && fromEnd() < END && !wouldScrollBack;
      chosenRow = row;
      stopRow = null;
      setAnchor();
      onChange(0);
    },
    follow(isSmooth = false) {
      // even before a smooth scroll arrives: if the list grows, that ends the scroll, and `settle` jumps to the end
      isAtEnd.value = true;
      if (isSmooth) scrollToNewest("smooth");
      else settle(false);
    },
    anchorTo(row) {
      isAtEnd.value = false;
      chosenRow = row;
      stopRow = null;
      setAnchor();
    },
    settle: () => settle(false),
    stop() {
      scroller.removeEventListener("scroll", onScroll);
      sizes.disconnect();
      order.disconnect();
    },
  };
}
