/** Reads records as nodes send them into the forms that the display classes take. */

function decoded(text: unknown): unknown {
  if (typeof text !== "string") return text;
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Texts of posts and collections travel percent-encoded, articles as JSON inside of that. */
export function decodePost(form: any): object {
  const [c, m, u] = [form.c, form.m, form.u].map(decoded);
  const isArticle = form.s?.v === "a" && typeof m === "string" && m.startsWith("{");
  return { ...form, c, u, m: isArticle ? parsed(m) : m };
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

export const decodeComment = (form: any) => ({
  ...form,
  msgparsed: form.msgparsed ?? (typeof form.msg === "string" ? parsed(form.msg) : form.msg),
});
