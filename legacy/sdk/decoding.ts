/** Decodes records as nodes send them, for the display classes. */

function decodeText(text: unknown): unknown {
  if (typeof text !== "string") return text;
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Texts of posts and collections are percent-encoded. The content of an article is JSON within that. */
export function decodePost(form: any): object {
  const [c, m, u] = [form.c, form.m, form.u].map(decodeText);
  const isArticle = form.s?.v === "a" && typeof m === "string" && m.startsWith("{");
  return { ...form, c, u, m: isArticle ? parseJson(m) : m };
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

export const decodeComment = (form: any) => ({
  ...form,
  msgparsed: form.msgparsed ?? (typeof form.msg === "string" ? parseJson(form.msg) : form.msg),
});
