/** Uploads a draft's pictures to the image host. Uploaded pictures are skipped when a failed upload is repeated. */
import type { Article, Block } from "../../../../article/types";
import { resize } from "../../../../lib/pictures";
import type { Host } from "../../../host";
import type { ArticleDraft } from "./types";

const MAX_COVER_WIDTH = 1920;
const MAX_COVER_HEIGHT = 1080;
const COVER_QUALITY = 0.9;

interface Picture {
  url?: string;
}

const isDataUrl = (address?: string): address is string => Boolean(address?.startsWith("data:"));

export function createUploads(host: () => Host) {
  async function upload(base64: string): Promise<string> {
    const { imageUploader } = host();
    if (!imageUploader) throw new Error("no image uploader");
    return imageUploader.upload({ base64 });
  }
  async function store(picture?: Picture): Promise<void> {
    if (picture && isDataUrl(picture.url)) picture.url = await upload(picture.url);
  }

  const image = ({ data }: Block): Promise<void> => store(data.file);
  const carousel = async ({ data }: Block): Promise<void> => void (await Promise.all((data as Picture[]).map(store)));
  const byType = new Map([
    ["image", image],
    ["carousel", carousel],
  ]);
  return {
    image,
    carousel,
    content: async ({ blocks }: Article): Promise<void> => {
      await Promise.all(blocks.map((block) => byType.get(block.type)?.(block)));
      const pictures = blocks
        .filter(({ type }) => byType.has(type))
        .flatMap(({ data }): Picture[] => (Array.isArray(data) ? data : (data.file ?? [])));
      // another tab may have changed the article since; its data URLs would be stored on the chain forever
      if (pictures.some(({ url }) => isDataUrl(url))) throw new Error("the article has changed while it was uploaded");
    },
    art: async (draft: ArticleDraft): Promise<void> => {
      const { cover } = draft;
      if (!isDataUrl(cover)) return;
      const scaled = await new Promise<string | null>((done) =>
        resize(cover, MAX_COVER_WIDTH, MAX_COVER_HEIGHT, done, "jpeg", COVER_QUALITY),
      );
      if (!scaled) throw new Error("the cover is no picture");
      draft.cover = await upload(scaled);
    },
  };
}
