import { computed, ref, type Ref } from "vue";
import { fileToAvatarBase64 } from "#shared/lib/media/avatarImage";
import { uploadImage } from "#entities/platform/imageUpload";

/** Uploads a chosen picture to the image host and sets `image` to its URL. The picture is shown at once. */
export function useAvatarUpload(image: Ref<string>) {
  const preview = ref("");
  const isUploading = ref(false);
  const isRetrying = ref(false);
  const hasFailed = ref(false);
  let upload: Promise<void> = Promise.resolve();
  let lastChosen: File | undefined;

  /** Has no effect any more once the user has chosen another picture. */
  async function send(file: File): Promise<void> {
    const isCurrent = () => file === lastChosen;
    lastChosen = file;
    isUploading.value = true;
    isRetrying.value = false;
    hasFailed.value = false;
    try {
      const picture = await fileToAvatarBase64(file);
      if (!isCurrent()) return;
      preview.value = picture;
      const onRetry = () => void (isRetrying.value ||= isCurrent());
      const url = await uploadImage(picture, { onRetry });
      if (isCurrent()) image.value = url;
    } catch (error) {
      console.warn("[profile] avatar not uploaded:", error);
      if (!isCurrent()) return;
      preview.value = "";
      hasFailed.value = true;
    } finally {
      if (isCurrent()) {
        isUploading.value = false;
        isRetrying.value = false;
      }
    }
  }

  return {
    shown: computed(() => preview.value || image.value),
    isUploading,
    isRetrying,
    hasFailed,
    choose: (file: File): void => void (upload = send(file)),
    /** Resolves when the last upload has ended. */
    settled: () => upload,
  };
}
