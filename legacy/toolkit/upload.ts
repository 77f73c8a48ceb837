/**
 * An area for choosing or dropping files. They are checked and processed one after the other. Without a server, the page gets
 * them as data URLs, and photos are scaled down, rotated and freed of their metadata. An upload server gets the original file,
 * including metadata such as the place where a photo was taken.
 */
import { makeid } from "#entities/platform/lib/random";
import type { Host } from "../corvel/host";
import { getBase64 } from "../lib/encodings";
import { resize } from "../lib/pictures";
import { elementFrom, markup } from "./markup";
import { elementsOf, listen, type Elements } from "./selection";

export interface UploadFile {
  /** A data URL. */
  base64: string;
  /** Has an additional property `id`. */
  file: File;
  ext: string;
  filesCount: number;
}

export interface UploadOptions {
  el?: Elements;
  /** The area for dropping files. Defaults to `el`. */
  dropZone?: Elements;
  multiple?: boolean;
  /** In MB. */
  maxFileSize?: number;
  /** The allowed extensions in lower case. */
  ext?: string | string[];
  server?: string;
  /** Additional form fields for the server. Functions are called for their value. */
  data?: Record<string, unknown>;
  user?: { extendAjaxData(data: unknown): void };
  /** Processes the file if there is no `server`. */
  action?(file: UploadFile, done: () => void): void;
  app?: Host;
  /** On phones, opens the application's camera page instead of the browser's file dialog. */
  uploadImage?: boolean;
  onStart?(): void;
  onStartUpload?(files: File[]): File[];
  beforeUpload?(file: UploadFile, processId: string): void;
  onUpload?(reply: object, processId: string): void;
  onError?(code: "filesize" | "fileext" | "fileread" | "serverError", file: File | UploadFile, message?: unknown): void;
  /** Called if no file has failed. */
  onSuccess?(): void;
  onFail?(): void;
}

const MAX_SIDE_PX = 2048;
const PHOTO_QUALITY = 0.95;
const PHOTO_TYPES = ["image/jpeg", "image/jfif"];

const extensionOf = ({ name }: File) => name.split(".").pop()!;

/** Drawing a photo again rotates it according to its metadata, and removes the metadata. */
async function readAndScale(file: File): Promise<string | null> {
  const source = await getBase64(file).catch(() => null);
  const isPhoto = PHOTO_TYPES.includes(file.type);
  if (!source || (!isPhoto && file.type !== "image/png")) return source;
  return new Promise((resolve) =>
    resize(source, MAX_SIDE_PX, MAX_SIDE_PX, resolve, "jpeg", isPhoto ? PHOTO_QUALITY : undefined),
  );
}

function validate(file: File, { maxFileSize = 30, ext, app }: UploadOptions): ["filesize" | "fileext", string] | null {
  if (file.size > maxFileSize * 1024 * 1024) {
    const limit = Math.round(maxFileSize);
    const message = `Your photo has size greater than ${limit}MB. Please upload a photo under ${limit}MB in size.`;
    return ["filesize", app ? app.localization.e("photohassizegreater", limit) : message];
  }
  if (!ext || [ext].flat().includes(extensionOf(file).toLowerCase())) return null;
  const message = "Invalid format of picture. Only png and jpeg are allowed";
  return ["fileext", app ? app.localization.e("invalidformat") : message];
}

/** Returns the server's answer, or null if it rejects the file. */
async function post(file: File, { server, data = {}, user }: UploadOptions): Promise<object | null> {
  const form = new FormData();
  form.append("file", file);
  for (const [name, given] of Object.entries(data)) {
    const value: unknown = typeof given === "function" ? given() : given;
    if (name === "data") user?.extendAjaxData(value);
    form.append(name, typeof value === "object" ? JSON.stringify(value) : String(value));
  }
  const response = await fetch(server!, { method: "POST", body: form });
  const { root } = response.status === 200 ? await response.json() : {};
  return root?.Result === "Success" ? root : null;
}

/** Returns whether the file was processed. */
async function processFile(file: File, filesCount: number, options: UploadOptions): Promise<boolean> {
  const { server, action, beforeUpload, onUpload, onError } = options;
  const processId = makeid();
  const error = validate(file, options);
  const base64 = error ? null : await readAndScale(file);
  if (!base64) {
    const [code, message] = error ?? ["fileread", "The file can't be read"];
    onError?.(code as "fileread", file, message);
    return false;
  }
  const prepared = { base64, file, ext: extensionOf(file), filesCount };
  beforeUpload?.(prepared, processId);
  if (!server) {
    if (action) await new Promise<void>((done) => action(prepared, done));
    return true;
  }
  const reply = await post(file, options).catch(() => null);
  if (reply) onUpload?.(reply, processId);
  else onError?.("serverError", prepared, file as never);
  return Boolean(reply);
}

function draw(element: HTMLElement, isMultiple?: boolean): void {
  const parts = elementFrom(
    markup`<div class="fileUploader"><div class="elContent"></div><div class="spinner"></div><div class="inputWrapper"><input type="file" elementsid="fileuploader_input" ${isMultiple && "multiple"}></div></div>`,
  );
  parts.firstElementChild!.append(...element.childNodes);
  element.append(parts);
  element.classList.add("upload", "dropZone");
}

export function initUpload(options: UploadOptions = {}): void {
  const [element] = elementsOf(options.el);
  if (!element) return;
  const [zone = element] = elementsOf(options.dropZone);
  const { app, uploadImage, onStart, onStartUpload, onSuccess, onFail } = options;
  draw(element, options.multiple);

  async function processFiles(event: Event, list: FileList): Promise<void> {
    event.stopPropagation();
    event.preventDefault();
    zone.classList.remove("hover");
    zone.classList.add("loading");
    const chosen = [...list].map((file) => Object.assign(file, { id: makeid() }));
    const files = onStartUpload?.(chosen) ?? chosen;
    let failures = 0;
    for (const file of files) {
      const isDone = await processFile(file, files.length, options).catch((error: unknown) =>
        console.warn("[upload] the page failed with a file:", error),
      );
      if (!isDone) failures++;
    }
    zone.classList.remove("loading", "hover", "focus");
    const { target } = event;
    if (target instanceof HTMLInputElement) target.value = ""; // allows choosing the same file again
    if (failures) onFail?.();
    else onSuccess?.();
  }

  for (const input of element.querySelectorAll<HTMLInputElement>("input[type=file]")) {
    input.addEventListener("focus", () => element.classList.add("focus"));
    input.addEventListener("blur", () => element.classList.remove("focus"));
    if (uploadImage && app?.mobile?.supportimagegallery?.()) {
      input.addEventListener("click", (event) => {
        event.stopPropagation();
        event.preventDefault();
        app.platform.ui.uploadImage(options);
      });
      continue;
    }
    input.addEventListener("click", () => onStart?.());
    listen(input, "change", (event) => void processFiles(event, input.files!));
  }
  listen(zone, "dragout", () => zone.classList.remove("hover"));
  zone.addEventListener("dragover", (event) => {
    event.preventDefault();
    zone.classList.add("hover");
  });
  zone.addEventListener("drop", (event) => void processFiles(event, event.dataTransfer!.files));
}
