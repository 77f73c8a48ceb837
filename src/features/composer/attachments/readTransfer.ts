import { clearSendError, reportSendError } from "../sendError";

/** Files that were dropped or pasted. Folders are reported as an error, since they can't be read. */
export function readTransfer({ items }: DataTransfer): File[] {
  clearSendError();
  const folders: string[] = [];
  const files: File[] = [];
  for (const item of items) {
    const entry = item.kind === "file" ? item.webkitGetAsEntry?.() : null;
    const file = item.getAsFile();
    if (entry?.isDirectory) folders.push(entry.name);
    else if (file) files.push(file);
  }
  if (folders.length) reportSendError("folder", { names: folders });
  return files;
}

/** Office programs copy a picture of the text along with the text. */
export const isText = ({ types }: DataTransfer) => ["text/plain", "text/html"].every((type) => types.includes(type));
