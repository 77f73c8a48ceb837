import { type Logger, logger } from "matrix-js-sdk/lib/logger.js";

const quiet = () => {};

/** The library tells of every request; only its warnings are worth a line. */
export const libraryLog: Logger = {
  trace: quiet,
  debug: quiet,
  info: quiet,
  warn: (...message) => console.warn("[matrix-js-sdk]", ...message),
  error: (...message) => console.error("[matrix-js-sdk]", ...message),
  getChild: () => libraryLog,
};

// For the parts that take no logger. The method is there, though not in the types.
(logger as unknown as { setLevel(level: string, persist: boolean): void }).setLevel("warn", false);
