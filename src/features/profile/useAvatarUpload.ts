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

  async function send(file: File): Promise<void> {
    isUploading.value = true;
    hasFailed.value = false;
    try {
      preview.value = await fileToAvatarBase64(file);
      image.value = await uploadImage(preview.value, { onRetry: () => (isRetrying.value = true) });
    } catch (error) {
      console.warn("[profile] avatar not uploaded:", error);
      preview.value = "";
      hasFailed.value = true;
    } finally {
      isUploading.value = false;
      isRetrying.value = false;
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
