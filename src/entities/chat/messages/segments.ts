/** Splits a message's text into segments: plain text, links, links to posts, and mentions. */
import { isSafeUrl, linkTarget, parsePostLink, trimLink } from "./links";
import { LINK_PATTERN, MENTION_PATTERN, POST_LINK_PATTERN, type MessageSegment } from "./text";

interface Found {
  start: number;
  end: number;
  segment: MessageSegment;
}

/** The limit for each type of segment, since they take time to render. Further ones stay plain text. */
const MAX_RESULTS = 200;

function find(text: string, pattern: RegExp, read: (match: RegExpExecArray) => MessageSegment | undefined): Found[] {
  const found: Found[] = [];
  for (const match of text.matchAll(pattern)) {
    const segment = read(match);
    // punctuation that follows a link is not part of it
    const { length } = segment?.type === "link" ? segment.content : match[0];
    if (segment) found.push({ start: match.index, end: match.index + length, segment });
    if (found.length === MAX_RESULTS) break;
  }
  return found;
}

const isOutside = (others: Found[]) => (one: Found) =>
  others.every((other) => one.end <= other.start || one.start >= other.end);

/** Returns at least one segment. Together they contain the whole text, except for the ids in mentions. */
export function segmentMessageText(text: string): MessageSegment[] {
  const posts = find(text, POST_LINK_PATTERN, ([content]) => {
    const post = parsePostLink(content);
    return post && { type: "merelinLink", content, ...post };
  });
  const links = find(text, LINK_PATTERN, ([match]) => {
    const content = trimLink(match);
    const href = linkTarget(content);
    return isSafeUrl(href) ? { type: "link", content, href } : undefined;
  }).filter(isOutside(posts));
  const mentions = find(text, MENTION_PATTERN, ([, userId, name]) => ({
    type: "mention",
    content: `@${name}`,
    userId,
  })).filter(isOutside([...posts, ...links]));

  const segments: MessageSegment[] = [];
  const addText = (content: string) => {
    if (content) segments.push({ type: "text", content });
  };
  let position = 0;
  for (const { start, end, segment } of [...posts, ...links, ...mentions].sort((a, b) => a.start - b.start)) {
    addText(text.slice(position, start));
    segments.push(segment);
    position = end;
  }
  addText(text.slice(position));
  return segments.length ? segments : [{ type: "text", content: "" }];
}
