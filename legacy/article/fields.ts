/** Passes every text of a block through a function, which is told by its second argument that a text is no running one. */
import type { BlockData } from "./types";

export type ChangeField = (text: any, isSingle: boolean) => any;
type Walker = (data: BlockData, change: ChangeField) => BlockData;

/** The fields of `data` that are filled, changed. */
const changed = (data: BlockData | undefined, names: string[], change: ChangeField): BlockData =>
  Object.fromEntries(names.flatMap((name) => (data?.[name] ? [[name, change(data[name], true)]] : [])));

const items = (list: unknown[], change: ChangeField): unknown[] =>
  list.map((item) => {
    if (typeof item === "string") return change(item, false);
    const { content, items: inner } = item as BlockData;
    return {
      ...(item as BlockData),
      ...(content && { content: change(content, false) }),
      ...(inner && { items: items(inner, change) }),
    };
  });

const changedUrl = (data: BlockData, change: ChangeField) => ({ ...data, url: change(data.url, true) });

export const walkers: Record<string, Walker> = {
  header: ({ level, text }, change) => ({ level, text: change(text, true) }),
  paragraph: ({ text }, change) => ({ text: change(text, false) }),
  list: (data, change) => ({ ...data, items: items(data.items ?? [], change) }),
  carousel: (images, change) =>
    (images as BlockData[]).map((image) => ({
      ...changedUrl(image, change),
      ...changed(image, ["caption"], change),
    })),
  image: (data, change) => ({
    ...data,
    ...changed(data, ["caption"], change),
    ...(data.file && { file: typeof data.file === "string" ? change(data.file, true) : changedUrl(data.file, change) }),
  }),
  quote: ({ caption, text }, change) => ({ caption: change(caption, false), text: change(text, true) }),
  code: ({ code }, change) => ({ code: change(code, true) }),
  warning: ({ title, message }, change) => ({ title: change(title, true), message: change(message, true) }),
  linkTool: (data, change) => {
    const { link, meta } = data;
    const image = meta?.image && { image: changedUrl(meta.image, change) };
    const { title, description } = meta ?? {};
    return {
      ...data,
      link: change(link, true),
      ...(meta && {
        meta: { ...meta, title: change(title, true), description: change(description, true), ...image },
      }),
    };
  },
  embed: (data, change) => ({
    ...data,
    embed: change(data.embed, true),
    source: change(data.source, true),
    ...changed(data, ["caption"], change),
  }),
};
