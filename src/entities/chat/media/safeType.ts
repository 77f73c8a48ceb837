/**
 * The type that the bytes of a message get. A sender may name any, and a page or a drawing that is opened by its address
 * runs its scripts as a part of this application: only what can't do so keeps its type. A "+" marks XML, as in "svg+xml".
 */
export function safeType(type: string): string {
  const [plain] = type.toLowerCase().split(";", 1);
  return /^(audio|video|image)\/[\w.-]+$/.test(plain) ? plain : "application/octet-stream";
}
