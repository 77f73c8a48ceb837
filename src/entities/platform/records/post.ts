import { parseVideo } from "#entities/platform/lib/video";
import { Observable } from "./observable";

/** Sent with a post. */
export interface PostSettings {
  a?: unknown;
  /** "a" marks an article. */
  v?: string | null;
  videos?: unknown;
  image?: string | null;
  /** Its audience: "0" everybody, "1" subscribers, "2" registered users, "3" paying subscribers. */
  f?: string | number | null;
  c?: unknown;
  /** Its publication time, in Unix seconds. */
  t?: number | string | null;
  /** Format of the article. Version 1 is not supported any more. */
  version?: number | null;
}

/** The body of an article. */
export interface Article {
  blocks: unknown[];
  version?: unknown;
}

interface PostParts {
  url: string;
  tags: readonly string[];
  settings: PostSettings;
}

/** The tag of offers, which can't be combined with others. */
export const EXCHANGE_TAG = "nuvot_commerce";
const EMBEDDED = ["youtube", "vimeo", "bitchute", "brighteon", "stream.brighteon", "ipfs"];

const isAudio = (url: string) => url.replace("peertube://", "").split("/").pop() === "audio";

/** The type of a post, by its link and settings. */
export abstract class Post extends Observable {
  protected abstract parts(): PostParts;

  /** The video service of the link, if it has one. The link of an article doesn't count. */
  #host(): string | null | undefined {
    const { url, settings } = this.parts();
    return url && settings.v !== "a" ? parseVideo(url).type : null;
  }

  itisvideo = (): boolean => this.#host() === "peertube" && !isAudio(this.parts().url);
  itisaudio = (): boolean => this.#host() === "peertube" && isAudio(this.parts().url);
  itisstream = (): boolean => this.#host() === "peertube" && this.parts().url.includes("stream");
  itisembed = (): boolean => EMBEDDED.includes(this.#host() ?? "");
  itisipfs = (): boolean => this.#host() === "ipfs";
  hasexchangetag = (): boolean => this.parts().tags.includes(EXCHANGE_TAG);

  itisarticle(): boolean {
    const { v, version } = this.parts().settings;
    return v === "a" && Number(version) >= 2;
  }
}

/** The publication time of a post, if it is in the future. */
export function plannedTime({ t }: PostSettings): Date | null {
  const time = Number(t);
  return time > 1 && time > Date.now() / 1000 ? new Date(time * 1000) : null;
}
