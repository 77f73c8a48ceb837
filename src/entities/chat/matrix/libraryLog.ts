import { type Logger, logger } from "matrix-js-sdk/lib/logger.js";

const ignore = () => {};

/** The library logs every request. Only its warnings and errors are passed on. */
export const libraryLog: Logger = {
  trace: ignore,
  debug: ignore,
  info: ignore,
  warn: (...message) => console.warn("[matrix-js-sdk]", ...message),
  error: (...message) => console.error("[matrix-js-sdk]", ...message),
  getChild: () => libraryLog,
};

// For the parts of the library that take no logger. The method is missing in the types.
(logger as unknown as { setLevel(level: string, persist: boolean): void }).setLevel("warn", false);
