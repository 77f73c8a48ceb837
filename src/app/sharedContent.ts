/** Receives content from other applications on the phone: a text, and the first file. */
import { CapacitorShareTarget, type SharedFile, type ShareReceivedEvent } from "@capgo/capacitor-share-target";
import { Directory, Filesystem } from "@capacitor/filesystem";
import type { SharedContent } from "#entities/chat/store/index";
import { removeSharedCopies, SHARED_COPY } from "#shared/native/sharedFile";
import { storedRequests } from "#app/storedRequests";

/** A name for the copy, without characters that could lead out of the folder or that a file system rejects. */
const sanitizeCopyName = (name: string): string =>
  name
    .replace(/[^\w.-]/g, "_")
    .replace(/\.{2,}/g, "_")
    .replace(/^\.+/, "") || "shared_file";

/** Copies the file: the permission to read it may end before the user has chosen a chat. */
async function copyFile({ uri, name }: SharedFile): Promise<string> {
  try {
    const { data } = await Filesystem.readFile({ path: uri });
    const path = `${SHARED_COPY}${Date.now()}-${sanitizeCopyName(name)}`;
    return (await Filesystem.writeFile({ path, data, directory: Directory.Cache })).uri;
  } catch (error) {
    console.warn("[share-target] cache copy failed, falling back to original URI:", error);
    return uri;
  }
}

async function storeShared({ texts, files }: ShareReceivedEvent): Promise<void> {
  const content: SharedContent = {};
  if (texts?.length) content.text = texts.join("\n");
  const file = files?.[0];
  if (file) Object.assign(content, { fileUri: await copyFile(file), fileName: file.name, mimeType: file.mimeType });
  if (content.text || content.fileUri) storedRequests.share.set(JSON.stringify(content));
}

export async function followShares(): Promise<void> {
  removeSharedCopies(storedRequests.share.peek()).catch((error) =>
    console.warn("[share-target] old copies stay:", error),
  );
  await CapacitorShareTarget.addListener("shareReceived", (event) => void storeShared(event));
}
