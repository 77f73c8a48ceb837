import { useFileDialog } from "@vueuse/core";
import { computed, onScopeDispose, reactive, ref, watch } from "vue";
import { messageTypeFromMime, mimeTypeOf } from "#entities/chat/messages/index";
import { currentDrafts } from "#entities/chat/drafts/index";
import { useChatStore } from "#entities/chat/store/index";
import { warnBeforeUnload } from "#shared/lib/interaction/unloadWarning";
import { prepareMedia, releaseMedia, type PickedBatch, type PickedMedia } from "./pickedMedia";
import { fetchUploadLimit, refuseUnsendable } from "./refuseUnsendable";
import { sendFiles, sendPicked } from "./sendPicked";

let count = 0;

/**
 * Sends picked, pasted and dropped files. Pictures and videos wait in a preview until the user sends them; other files are
 * sent at once. Files go to the room where the user began to pick them, also if another one is open by then.
 */
export function useMediaAttachments(openRoomId: () => string, onSent: (roomId: string) => void) {
  const chat = useChatStore();
  const batches = reactive(new Map<string, PickedBatch>());
  /** The room whose pictures the preview shows. */
  const shownRoomId = ref(openRoomId());
  watch(openRoomId, (roomId) => (shownRoomId.value = roomId));
  const batch = computed(() => batches.get(shownRoomId.value));
  const isSending = ref(false);

  function addToPreview(roomId: string, file: File, type: PickedMedia["type"]): void {
    if (!batches.has(roomId))
      batches.set(roomId, { files: [], activeIndex: 0, caption: "", captionAbove: false, sending: false });
    shownRoomId.value = roomId;
    const { files } = batches.get(roomId)!;
    files.push({ id: ++count, file, type, isReady: false });
    const item = files.at(-1)!;
    item.preparation = prepareMedia(item, () => !!batches.get(roomId)?.files.includes(item));
  }

  async function sendWithoutPreview(roomId: string, files: readonly File[]): Promise<void> {
    isSending.value = true;
    const allowUnload = warnBeforeUnload(() => true); // also after this component is gone
    if (await sendFiles(chat, roomId, files)) onSent(roomId);
    allowUnload();
    isSending.value = false;
  }

  async function addFiles(files: readonly File[], roomId = openRoomId()): Promise<void> {
    const documents: File[] = [];
    for (const file of await refuseUnsendable(chat, files)) {
      const type = messageTypeFromMime(file.type || mimeTypeOf(file.name));
      if (type === "image" || type === "video") addToPreview(roomId, file, type);
      else documents.push(file);
    }
    await sendWithoutPreview(roomId, documents);
  }

  /** Sends all files at once, without the preview that pictures and videos otherwise get. */
  async function addAsFiles(files: readonly File[], roomId: string): Promise<void> {
    await sendWithoutPreview(roomId, await refuseUnsendable(chat, files));
  }

  /** Returns a function that opens the system's file dialog. Another room may be open when that closes. */
  function createFileDialog(accept: string, add: typeof addAsFiles): () => void {
    const dialog = useFileDialog({ accept, reset: true });
    let roomId = "";
    dialog.onChange((files) => files?.length && add([...files], roomId));
    return () => {
      roomId = openRoomId();
      void fetchUploadLimit(chat); // so that it is known when the user has chosen
      dialog.open();
    };
  }

  function clear(roomId = shownRoomId.value): void {
    batches.get(roomId)?.files.forEach(releaseMedia);
    batches.delete(roomId);
    if (roomId === shownRoomId.value) shownRoomId.value = openRoomId();
  }

  /** The caption goes to the text field, in case the user closed the preview by mistake. */
  function cancel(): void {
    if (batch.value?.caption) currentDrafts()?.prepend(shownRoomId.value, batch.value.caption);
    clear();
  }

  function removeFile(index: number): void {
    const { files, activeIndex } = batch.value!;
    files.splice(index, 1).forEach(releaseMedia);
    if (!files.length) return cancel();
    batch.value!.activeIndex = Math.min(index < activeIndex ? activeIndex - 1 : activeIndex, files.length - 1);
  }

  async function send(): Promise<void> {
    const roomId = shownRoomId.value;
    const current = batch.value;
    if (!current || current.sending) return;
    current.sending = true;
    for (const { preparation } of current.files) await preparation; // the user may add more meanwhile
    const isSent = await sendPicked(chat, roomId, current);
    current.sending = false;
    if (!current.files.length) clear(roomId);
    if (isSent) onSent(roomId);
  }

  // the files are lost with the page
  warnBeforeUnload(() => batches.size);
  onScopeDispose(() => [...batches.keys()].forEach(clear));

  return reactive({
    batch,
    shownRoomId,
    isSending,
    addFiles,
    choosePictures: createFileDialog("image/*,video/*,.heic,.heif", addFiles),
    chooseFiles: createFileDialog("*", addAsFiles),
    removeFile,
    cancel,
    send,
  });
}

export type MediaAttachments = ReturnType<typeof useMediaAttachments>;
