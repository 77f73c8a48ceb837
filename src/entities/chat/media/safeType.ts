/**
 * The type that the bytes of a message get. What is opened by its address runs its scripts as a part of this
 * application, so only what has none keeps its type. A "+" marks XML, as in "svg+xml".
 */
export function safeType(type: string): string {
  const [plain] = type.toLowerCase().split(";", 1);
  return /^(audio|video|image)\/[\w.-]+$/.test(plain) ? plain : "application/octet-stream";
}
