import { shallowReactive } from "vue";
import { getMediaCache, mediaCacheKey } from "#entities/chat/media/index";
import type { ChatStore } from "#entities/chat/store/index";
import type { DisplayMessage } from "#entities/chat/types";
import { completeRecording } from "#shared/lib/media/firefoxRecording";
import { FileError, type FileErrorKind } from "./fileError";
import { Semaphore } from "./semaphore";
import { fetchFile, isUnsent, readStored } from "./readFile";
import { isShowableSize, showableUrl } from "./showable";
import { loadsAutomatically, loadMessageThumbnail } from "./automaticLoading";

const line = new Semaphore(3);
/** A page that stays open for weeks would keep all photos ever seen; this device has them stored. */
const KEPT_MS = 300_000;

/** The file of a message, as all views of the page share it. */
export interface MessageFile {
  /** For an element that shows or plays it. Not set for what cannot be shown (`errorKind` is "format" then). */
  readonly url: string | undefined;
  /** Of a picture, for small places: the server's small version where there is one. */
  readonly preview: string | undefined;
  readonly loading: boolean;
  readonly percent: number;
  readonly errorKind: FileErrorKind | undefined;
  /** The user wants it. Resolves to the address of its bytes, also when they can only be saved. */
  load(): Promise<string | undefined>;
  /** Ends a download. */
  stop(): void;
  /** Loads it anew, also when it is there and turned out to be damaged. */
  retry(): Promise<string | undefined>;
  /**
   * Something that shows it is near the view: loads what may load unsolicited, and of the rest what this device has. Returns
   * how to take that back; without any such place, a download that has not begun is given up.
   */
  enterView(): () => void;
}

interface Run {
  abort: AbortController;
  result: Promise<string | undefined>;
  mayFetch: boolean;
  hasBegun: boolean;
  /** By the user. */
  isWanted: boolean;
}

const revoke = (...urls: (string | undefined)[]) => urls.forEach((url) => url && URL.revokeObjectURL(url));

export function createMessageFile(chat: ChatStore, first: DisplayMessage) {
  let message = first;
  let isClosed = false;
  /** Of the bytes. */
  let address: string | undefined;
  let run: Run | undefined;
  const state = shallowReactive({
    /** Where the outbox has a file that is being sent. */
    unsentUrl: undefined as string | undefined,
    url: undefined as string | undefined,
    thumbnail: undefined as string | undefined,
    loading: false,
    percent: 0,
    errorKind: undefined as FileErrorKind | undefined,
  });

  function takeUnsent({ type, fileInfo }: DisplayMessage): void {
    const { url } = fileInfo!;
    state.unsentUrl = url;
    state.url = undefined;
    state.errorKind = type === "image" && !isShowableSize(fileInfo!) ? "format" : undefined;
    state.loading = !!state.errorKind; // a reduced copy may be had
    if (state.loading) void showableUrl(url).then((shown) => !isClosed && show(shown));
  }

  function show(url: string | undefined): void {
    state.url = url;
    state.loading = false;
    state.errorKind = url ? undefined : "format";
  }
  if (isUnsent(first)) takeUnsent(first);

  async function take(blob: Blob, signal: AbortSignal): Promise<string> {
    const isNote = message.type === "audio" || message.type === "videoCircle"; // what was attached stays as it was sent
    const whole = isNote ? await completeRecording(blob, message.fileInfo?.duration ?? 0) : blob;
    const made = URL.createObjectURL(whole);
    const shown = message.type === "image" ? await showableUrl(made) : made;
    if (signal.aborted) revoke(made, shown);
    signal.throwIfAborted();
    address = made;
    dropThumbnail();
    show(shown);
    return made;
  }

  function dropThumbnail(): void {
    revoke(state.thumbnail);
    state.thumbnail = undefined;
  }

  async function fetchInTurn(current: Run): Promise<Blob> {
    const { signal } = current.abort;
    const giveBack = await line.take(signal);
    current.hasBegun = true;
    try {
      return await fetchFile(chat, message, { signal, onPercent: (percent) => (state.percent = percent) });
    } finally {
      giveBack();
    }
  }

  function start(mayFetch: boolean): Promise<string | undefined> {
    const abort = new AbortController();
    if (isClosed) abort.abort();
    const current: Run = { abort, mayFetch, hasBegun: false, isWanted: false, result: Promise.resolve(undefined) };
    run = current;
    const read = async () => {
      const stored = await readStored(message);
      abort.signal.throwIfAborted();
      if (!stored && !mayFetch) return undefined;
      if (!stored) state.loading = true;
      return await take(stored ?? (await fetchInTurn(current)), abort.signal);
    };
    state.percent = 0;
    state.errorKind = undefined;
    current.result = read()
      .catch((error: unknown) => {
        if (abort.signal.aborted) return undefined;
        console.warn("[files] not loaded:", error);
        state.errorKind = error instanceof FileError ? error.kind : "unknown";
        return undefined;
      })
      .finally(() => {
        if (run === current) end();
      });
    return current.result;
  }

  function end(): void {
    run = undefined;
    state.loading = false;
  }

  function stop(): void {
    run?.abort.abort();
    end();
  }

  async function load(): Promise<string | undefined> {
    if (run && !run.mayFetch) await run.result;
    if (state.unsentUrl) return state.unsentUrl;
    if (address && !(await fetch(address).catch(() => undefined))) forget(); // the tab that had made it has closed
    if (address) return address;
    const result = run?.result ?? start(true);
    if (run) run.isWanted = true;
    return await result;
  }

  function forget(): void {
    revoke(address, state.url);
    address = state.url = undefined;
  }

  async function retry(): Promise<string | undefined> {
    stop();
    forget();
    const { fileInfo } = message;
    for (const key of fileInfo ? [mediaCacheKey(fileInfo), fileInfo.url] : []) await getMediaCache()?.delete(key);
    return await load();
  }

  /** How many things that show it are near the view. */
  let places = 0;
  let leaving: ReturnType<typeof setTimeout> | undefined;

  async function loadUnasked(): Promise<void> {
    if (!message.fileInfo || run || file.preview || state.errorKind) return;
    if ((await start(false)) || !loadsAutomatically(message)) return;
    const found = await loadMessageThumbnail(chat, message);
    dropThumbnail();
    state.thumbnail = found;
    if (isClosed || file.url) return dropThumbnail();
    if (!state.thumbnail && places && !run) void start(true);
  }

  /** The connection has come back: what failed without it is tried again, at once or when it comes into view. */
  function resume(): void {
    if (state.errorKind !== "network" && state.errorKind !== "keys") return;
    state.errorKind = undefined;
    if (places) void loadUnasked();
  }

  function enterView(): () => void {
    clearTimeout(leaving);
    if (!places++) void loadUnasked();
    return () => {
      if (--places) return;
      if (run && !run.hasBegun && !run.isWanted) stop();
      if (message.type === "image") leaving = setTimeout(() => state.unsentUrl ?? forget(), KEPT_MS);
    };
  }

  /**
   * Takes the message as it is now. Reads nothing reactive, so that views that ask never wake one another. A file that was
   * sent keeps its address: it may be playing.
   */
  function follow(next: DisplayMessage): void {
    const before = message;
    if (next === before) return;
    message = next;
    if (isUnsent(next)) {
      if (next.fileInfo!.url !== before.fileInfo?.url) takeUnsent(next);
    } else if (isUnsent(before)) {
      address = before.fileInfo!.url;
      state.url ??= address;
      state.unsentUrl = undefined;
    }
  }

  const file: MessageFile = {
    get url() {
      return state.errorKind === "format" ? undefined : (state.url ?? state.unsentUrl);
    },
    get preview() {
      return file.url ?? state.thumbnail;
    },
    get loading() {
      return state.loading;
    },
    get percent() {
      return state.percent;
    },
    get errorKind() {
      return state.loading ? undefined : state.errorKind;
    },
    load,
    stop,
    retry,
    enterView,
  };
  const close = () => {
    isClosed = true;
    stop();
    forget();
    dropThumbnail();
  };
  return { file, follow, resume, close };
}
