import { expect, test, vi } from "vitest";
import { ref } from "vue";
import { uploadImage } from "#entities/platform/imageUpload";
import { useAvatarUpload } from "./useAvatarUpload";

vi.mock("#entities/platform/imageUpload");
vi.mock("#shared/lib/media/avatarImage", () => ({ fileToAvatarBase64: async (file: File) => file.name }));

test.each([
  ["first", ["cat", "dog"]],
  ["last", ["dog", "cat"]],
])("the picture chosen last is used when its upload ends %s", async (_order, ending) => {
  const uploads = new Map<string, (url: string) => void>();
  vi.mocked(uploadImage).mockImplementation((name) => new Promise((resolve) => uploads.set(name, resolve)));
  const image = ref("");
  const avatar = useAvatarUpload(image);
  for (const name of ["dog", "cat"]) {
    avatar.choose(new File([], name));
    await vi.waitFor(() => expect(uploads.has(name)).toBe(true));
  }
  for (const name of ending) {
    expect(avatar.isUploading.value).toBe(image.value !== "url of cat");
    uploads.get(name)!(`url of ${name}`);
    await new Promise((resolve) => setTimeout(resolve));
  }
  expect(image.value).toBe("url of cat");
  expect(avatar.shown.value).toBe("cat");
  expect(avatar.isUploading.value).toBe(false);
});
