/**
 * The MIME type under which a received file is kept. Scripts in a file opened by its blob URL would run as part of this
 * application, so only types without scripts are kept. A "+" marks XML, as in "svg+xml".
 */
export function safeType(type: string): string {
  const [plain] = type.toLowerCase().split(";", 1);
  return /^(audio|video|image)\/[\w.-]+$/.test(plain) ? plain : "application/octet-stream";
}
