import { sleep } from "#shared/lib/async/timeout";
import type { Upload } from "./pictureUpload";
import type { AjaxRequest, Data } from "./types";

/** Set while pages are rendered for search engines. Only then are failed requests repeated. */
const page = globalThis as { _SEO?: boolean };

const MAX_TRIES = 5;
const RETRY_MS = 1000;
const FORM_TYPE = "application/x-www-form-urlencoded;charset=UTF-8";

/** Flattens the data to form fields. Nested ones are named outer[inner]. */
function formFields(data: Data, outer?: string): [string, string][] {
  return Object.entries(data).flatMap(([name, value]): [string, string][] => {
    const full = outer ? `${outer}[${name}]` : name;
    return value && typeof value === "object" ? formFields(value, full) : [[full, String(value ?? "")]];
  });
}

/** Returns whether the request succeeded, and the text of the response. Rejects if there is no response. */
export async function sendRequest(request: AjaxRequest, { url, data, headers }: Upload): Promise<[boolean, string]> {
  const method = request.type?.toUpperCase() ?? "POST";
  const allHeaders = new Headers({ ...request.headers, ...headers });
  if (typeof data === "string" && !allHeaders.has("content-type")) allHeaders.set("content-type", FORM_TYPE);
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
      if (!page._SEO || tries === MAX_TRIES) throw error;
      await sleep(RETRY_MS);
    }
  }
}
