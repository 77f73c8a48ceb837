import { sleep } from "#shared/lib/async/timeout";
import type { Upload } from "./pictures";
import type { AjaxRequest, Data } from "./types";

/** True while pages are made for search engines: there, nobody tries again later. */
const page = globalThis as { _SEO?: boolean };

const TRIES = 5;
const PAUSE_MS = 1000;
const FORM = "application/x-www-form-urlencoded;charset=UTF-8";

/** The fields of a form. Those inside of others are named outer[inner]. */
function formFields(data: Data, outer?: string): [string, string][] {
  return Object.entries(data).flatMap(([name, value]): [string, string][] => {
    const full = outer ? `${outer}[${name}]` : name;
    return value && typeof value === "object" ? formFields(value, full) : [[full, String(value ?? "")]];
  });
}

/** Sends a request as its data want it. Fails when no answer comes. */
export async function exchange(request: AjaxRequest, { url, data, headers }: Upload): Promise<[boolean, string]> {
  const method = request.type?.toUpperCase() ?? "POST";
  const allHeaders = new Headers({ ...request.headers, ...headers });
  if (typeof data === "string" && !allHeaders.has("content-type")) allHeaders.set("content-type", FORM);
  request.beforeSend?.({ setRequestHeader: (name, value) => allHeaders.set(name, value) });

  const isPlain = typeof data === "string" || data instanceof FormData;
  const body = isPlain ? data : new URLSearchParams(formFields(data));
  const options = { method, headers: allHeaders };
  const query = `${url}${url.includes("?") ? "&" : "?"}${body}`;
  const send = () => (method === "GET" ? fetch(query, options) : fetch(url, { ...options, body }));
  for (let tries = 1; ; tries++) {
    try {
      const response = await send();
      return [response.ok, await response.text()];
    } catch (error) {
      if (!page._SEO || tries === TRIES) throw error;
      await sleep(PAUSE_MS);
    }
  }
}
