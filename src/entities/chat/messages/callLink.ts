/** A call link is sent as a text message. Its body is JSON with a fixed beginning. */
import type { CallLinkInfo } from "#entities/chat/types";

const BODY_START = '{"_callLink":true';

export const CALL_LINK_URL_PATTERN = /^https?:\/\/./i;

export function buildCallLinkBody({ url, label }: CallLinkInfo): string {
  return JSON.stringify({ _callLink: true, url, label });
}

export function parseCallLinkBody(text: string): CallLinkInfo | undefined {
  if (!text.startsWith(BODY_START)) return undefined;
  try {
    const { _callLink, url, label } = JSON.parse(text) as Record<string, unknown>;
    if (_callLink !== true || typeof url !== "string" || !CALL_LINK_URL_PATTERN.test(url)) return undefined;
    return { url, label: typeof label === "string" && label ? label : url };
  } catch {
    return undefined;
  }
}

export const callLinkLabel = (info: CallLinkInfo): string => `📞 ${info.label}`;
