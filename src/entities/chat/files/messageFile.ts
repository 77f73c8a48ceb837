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

const downloads = new Semaphore(3);
/** Photos out of view are released after this time, since the page may stay open for weeks. The media cache keeps them. */
const RELEASE_DELAY_MS = 300_000;

/** The state of a message's file. All views of the page share it. */
export interface MessageFile {
  /** For an element that shows or plays the file. Undefined if it can't be shown: then `errorKind` is "format". */
  readonly url: string | undefined;
  /** The picture, or its thumbnail until it is loaded. */
  readonly preview: string | undefined;
  readonly loading: boolean;
  readonly percent: number;
  readonly errorKind: FileErrorKind | undefined;
  /** Loads the file for the user. Resolves to its blob URL, also if the file can only be saved. */
  load(): Promise<string | undefined>;
  /** Cancels the download. */
  stop(): void;
  /** Loads the file again, for instance because it is damaged. */
  retry(): Promise<string | undefined>;
  /**
   * Called when an element that shows the file comes near the viewport. Loads the file if that is done automatically, or if
   * this device has it. Returns a function for when the element leaves. Once all have left, a download that has not started is
   * cancelled.
   */
  enterView(): () => void;
}

/** One attempt to load the file. */
interface Run {
  abort: AbortController;
  result: Promise<string | undefined>;
  /** Whether the file may be downloaded if this device does not have it. */
  mayFetch: boolean;
  hasStarted: boolean;
  isRequestedByUser: boolean;
}

function revoke(...urls: (string | undefined)[]): void {
  for (const url of urls) if (url) URL.revokeObjectURL(url);
}

export function createMessageFile(chat: ChatStore, first: DisplayMessage) {
  let message = first;
  let isClosed = false;
  /** The blob URL of the whole file. */
  let fileUrl: string | undefined;
  let run: Run | undefined;
  const state = shallowReactive({
    /** The blob URL of a file that is being sent. */
    unsentUrl: undefined as string | undefined,
    url: undefined as string | undefined,
    thumbnail: undefined as string | undefined,
    loading: false,
    percent: 0,
    errorKind: undefined as FileErrorKind | undefined,
  });

  function showUnsent({ type, fileInfo }: DisplayMessage): void {
    const { url } = fileInfo!;
    state.unsentUrl = url;
    state.url = undefined;
    const isTooLarge = type === "image" && !isShowableSize(fileInfo!);
    state.errorKind = isTooLarge ? "format" : undefined;
    state.loading = isTooLarge; // until a reduced copy is made, if that is possible
    if (!isTooLarge) return;
    void showableUrl(url).then((shown) => {
      if (!isClosed) show(shown);
    });
  }

  function show(url: string | undefined): void {
    state.url = url;
    state.loading = false;
    state.errorKind = url ? undefined : "format";
  }
  if (isUnsent(first)) showUnsent(first);

  async function showFile(blob: Blob, signal: AbortSignal): Promise<string> {
    const isRecording = message.type === "audio" || message.type === "videoCircle"; // attached files are not changed
    const complete = isRecording ? await completeRecording(blob, message.fileInfo?.duration ?? 0) : blob;
    const created = URL.createObjectURL(complete);
    const shown = message.type === "image" ? await showableUrl(created) : created;
    if (signal.aborted) revoke(created, shown);
    signal.throwIfAborted();
    fileUrl = created;
    dropThumbnail();
    show(shown);
    return created;
  }

  function dropThumbnail(): void {
    revoke(state.thumbnail);
    state.thumbnail = undefined;
  }

  async function fetchWithLimit(current: Run): Promise<Blob> {
    const { signal } = current.abort;
    const release = await downloads.acquire(signal);
    current.hasStarted = true;
    try {
      return await fetchFile(chat, message, { signal, onPercent: (percent) => (state.percent = percent) });
    } finally {
      release();
    }
  }

  function start(mayFetch: boolean): Promise<string | undefined> {
    const abort = new AbortController();
    if (isClosed) abort.abort();
    const current: Run = {
      abort,
      mayFetch,
      hasStarted: false,
      isRequestedByUser: false,
      result: Promise.resolve(undefined),
    };
    run = current;
    const read = async () => {
      const stored = await readStored(message);
      abort.signal.throwIfAborted();
      if (!stored && !mayFetch) return undefined;
      if (!stored) state.loading = true;
      return await showFile(stored ?? (await fetchWithLimit(current)), abort.signal);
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
    if (fileUrl && !(await fetch(fileUrl).catch(() => undefined))) releaseUrls(); // the tab that created the URL was closed
    if (fileUrl) return fileUrl;
    const result = run?.result ?? start(true);
    if (run) run.isRequestedByUser = true;
    return await result;
  }

  function releaseUrls(): void {
    revoke(fileUrl, state.url);
    state.url = undefined;
    fileUrl = undefined;
  }

  async function retry(): Promise<string | undefined> {
    stop();
    releaseUrls();
    const { fileInfo } = message;
    for (const key of fileInfo ? [mediaCacheKey(fileInfo), fileInfo.url] : []) await getMediaCache()?.delete(key);
    return await load();
  }

  /** How many elements that show the file are near the viewport. */
  let viewCount = 0;
  let releaseTimer: ReturnType<typeof setTimeout> | undefined;

  async function loadForView(): Promise<void> {
    if (!message.fileInfo || run || file.preview || state.errorKind) return;
    if ((await start(false)) || !loadsAutomatically(message)) return;
    const found = await loadMessageThumbnail(chat, message);
    dropThumbnail();
    state.thumbnail = found;
    if (isClosed || file.url) return dropThumbnail();
    if (!state.thumbnail && viewCount && !run) void start(true);
  }

  /** Called when the connection is back. Retries a failed download now, or when the file comes into view. */
  function resume(): void {
    if (state.errorKind !== "network" && state.errorKind !== "keys") return;
    state.errorKind = undefined;
    if (viewCount) void loadForView();
  }

  function enterView(): () => void {
    clearTimeout(releaseTimer);
    viewCount++;
    if (viewCount === 1) void loadForView();
    return () => {
      viewCount--;
      if (viewCount) return;
      if (run && !run.hasStarted && !run.isRequestedByUser) stop();
      if (message.type !== "image") return;
      releaseTimer = setTimeout(() => {
        if (!state.unsentUrl) releaseUrls();
      }, RELEASE_DELAY_MS);
    };
  }

  /**
   * Takes over a new version of the message. Must not read reactive state, or views would trigger each other. The blob URL of a
   * file stays when it has been sent, since the file may be playing.
   */
  function update(next: DisplayMessage): void {
    const before = message;
    if (next === before) return;
    message = next;
    if (isUnsent(next)) {
      if (next.fileInfo!.url !== before.fileInfo?.url) showUnsent(next);
    } else if (isUnsent(before)) {
      fileUrl = before.fileInfo!.url;
      state.url ??= fileUrl;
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
    releaseUrls();
    dropThumbnail();
  };
  return { file, update, resume, close };
}
