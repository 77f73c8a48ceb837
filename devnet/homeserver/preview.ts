/** Link previews: reads title, description and picture from a page on this machine. */
import { MatrixError } from "./errors.ts";

const isLoopback = (host: string) => /^(localhost|127(\.\d+){3}|\[::1\])$/.test(host);

export async function preview(address: string, storePicture: (bytes: Buffer, type: string) => string) {
  const page = await read(address);
  const answer: Record<string, string | number> = {};
  if (page.type.startsWith("image/")) return Object.assign(answer, pictureFields(page, storePicture));
  if (!page.type.startsWith("text/html")) return answer;

  const html = page.bytes.toString();
  const tags = metaTags(html);
  const title = tags.get("og:title") ?? unescape(/<title[^>]*>([^<]*)</i.exec(html)?.[1] ?? "");
  if (title) answer["og:title"] = title;
  const description = tags.get("og:description") ?? tags.get("description");
  if (description) answer["og:description"] = description;
  const site = tags.get("og:site_name");
  if (site) answer["og:site_name"] = site;
  const picture = tags.get("og:image");
  if (picture)
    try {
      Object.assign(answer, pictureFields(await read(new URL(picture, address).href), storePicture));
    } catch (error) {
      if (!(error instanceof MatrixError)) throw error; // a page whose picture is missing still has a preview
    }
  return answer;
}

interface Download {
  bytes: Buffer;
  type: string;
}

async function read(address: string): Promise<Download> {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (!url || !/^https?:$/.test(url.protocol) || !isLoopback(url.hostname))
    throw new MatrixError(403, "M_UNKNOWN", "IP address blocked");
  try {
    const answer = await fetch(url, { signal: AbortSignal.timeout(5000), redirect: "error" });
    if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
    return { bytes: Buffer.from(await answer.arrayBuffer()), type: answer.headers.get("content-type") ?? "" };
  } catch (error) {
    throw new MatrixError(500, "M_UNKNOWN", `Failed to download content: ${error}`);
  }
}

function pictureFields({ bytes, type }: Download, storePicture: (bytes: Buffer, type: string) => string) {
  if (!type.startsWith("image/")) return {};
  const size =
    type === "image/png" ? { "og:image:width": bytes.readUInt32BE(16), "og:image:height": bytes.readUInt32BE(20) } : {};
  return { "og:image": storePicture(bytes, type), "og:image:type": type, ...size };
}

function metaTags(html: string) {
  const tags = new Map<string, string>();
  for (const [tag] of html.matchAll(/<meta\s[^>]*>/gi)) {
    const attribute = (name: string) =>
      new RegExp(`${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s"'>]+))`, "i").exec(tag);
    const [name, content] = [attribute("(?:property|name)"), attribute("content")].map((found) =>
      found?.slice(1).find(Boolean),
    );
    if (name && content && !tags.has(name)) tags.set(name, unescape(content));
  }
  return tags;
}

const entities: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

const unescape = (text: string) =>
  text
    .replace(/&(amp|lt|gt|quot|apos);/g, (_, name) => entities[name])
    .replace(/&#(\d+);/g, (_, code) => String.fromCodePoint(Number(code)))
    .trim();
