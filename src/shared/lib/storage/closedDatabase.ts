const isClosedError = (error: unknown) =>
  error instanceof Error &&
  (error.name === "DatabaseClosedError" || error.message.includes("Database has been closed"));

/** The database was closed under running work (logout, account switch): nothing to report. */
export function isDatabaseClosedError(error: unknown): boolean {
  return isClosedError(error) || (error instanceof Error && isClosedError((error as { inner?: unknown }).inner));
}
