/**
 * Applies a function to every text of an article's block. `isSingle` is false for paragraphs, list items and the author of a
 * quote, and true for all other texts.
 */
import type { BlockData } from "./types";

export type MapText = (text: any, isSingle: boolean) => any;
type Mapper = (data: BlockData, map: MapText) => BlockData;

/** Returns only the given fields, if they are not empty. */
const mapFields = (data: BlockData | undefined, names: string[], map: MapText): BlockData =>
  Object.fromEntries(names.flatMap((name) => (data?.[name] ? [[name, map(data[name], true)]] : [])));

const mapItems = (list: unknown[], map: MapText): unknown[] =>
  list.map((item) => {
    if (typeof item === "string") return map(item, false);
    const { content, items: inner } = item as BlockData;
    return {
      ...(item as BlockData),
      ...(content && { content: map(content, false) }),
      ...(inner && { items: mapItems(inner, map) }),
    };
  });

const mapUrl = (data: BlockData, map: MapText) => ({ ...data, url: map(data.url, true) });

export const fieldMappers: Record<string, Mapper> = {
  header: ({ level, text }, map) => ({ level, text: map(text, true) }),
  paragraph: ({ text }, map) => ({ text: map(text, false) }),
  list: (data, map) => ({ ...data, items: mapItems(data.items ?? [], map) }),
  carousel: (images, map) =>
    (images as BlockData[]).map((image) => ({
      ...mapUrl(image, map),
      ...mapFields(image, ["caption"], map),
    })),
  image: (data, map) => ({
    ...data,
    ...mapFields(data, ["caption"], map),
    ...(data.file && { file: typeof data.file === "string" ? map(data.file, true) : mapUrl(data.file, map) }),
  }),
  quote: ({ caption, text }, map) => ({ caption: map(caption, false), text: map(text, true) }),
  code: ({ code }, map) => ({ code: map(code, true) }),
  warning: ({ title, message }, map) => ({ title: map(title, true), message: map(message, true) }),
  linkTool: (data, map) => {
    const { link, meta } = data;
    const image = meta?.image && { image: mapUrl(meta.image, map) };
    const { title, description } = meta ?? {};
    return {
      ...data,
      link: map(link, true),
      ...(meta && {
        meta: { ...meta, title: map(title, true), description: map(description, true), ...image },
      }),
    };
  },
  embed: (data, map) => ({
    ...data,
    embed: map(data.embed, true),
    source: map(data.source, true),
    ...mapFields(data, ["caption"], map),
  }),
};
