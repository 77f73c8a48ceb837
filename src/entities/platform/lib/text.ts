const LINE_SPACE = "[\\r\\n\\t ]+";

export const trim = (text?: string | null): string => (text ?? "").trim();
export const ltrim = (text?: string | null): string => (text ?? "").trimStart();
export const rtrim = (text?: string | null): string => (text ?? "").trimEnd();

/** These three remove line breaks, tabs and plain spaces, but not other white space such as no-break spaces. */
export const ltrimrn = (text?: string | null): string => (text ?? "").replace(new RegExp(`^${LINE_SPACE}`), "");
export function rtrimrn(text?: string | null): string {
  let end = text?.length ?? 0;
  while (end > 0 && "\r\n\t ".includes(text![end - 1])) end--;
  return (text ?? "").slice(0, end);
}
export const trimrn = (text?: string | null): string => ltrimrn(rtrimrn(text));

export const nl2br = (text: string): string => text.replaceAll("\n", "<br/>");
export const nl2space = (text: string): string => text.replaceAll("\n", " ");
export const addzeros = (value: number | string): string => String(value).padStart(5, "0");

/** Release 0.9.123 gives 0.900123: the first digit, then all others as the fraction. */
export function numfromreleasestring(release: string): number {
  const parts = release.split(".");
  if (parts.length > 2) parts[2] = addzeros(parts[2]);
  const digits = parts.join("").replace(/\D/g, "");
  return Number(`${digits[0]}.${digits.slice(1)}`);
}

/** The first letter in upper case. */
export const flb = <T>(text: T): T | string =>
  typeof text === "string" ? text.charAt(0).toUpperCase() + text.slice(1) : text || "";

/** A hash for finding out whether a text has changed, ignoring case. */
export const rot13 = (text: string): string =>
  text.toUpperCase().replace(/[A-Z]/g, (letter) => String.fromCharCode(((letter.charCodeAt(0) - 65 + 13) % 26) + 65));
