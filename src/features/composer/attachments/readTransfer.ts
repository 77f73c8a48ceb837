import { clearSendError, reportSendError } from "../sendError";

/** The files that are dropped or pasted. A folder looks like a file, but nobody could read it. */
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

/** Office programs copy a picture of the text beside the text itself. */
export const isText = ({ types }: DataTransfer) => ["text/plain", "text/html"].every((type) => types.includes(type));
