const isClosedError = (error: unknown) =>
  error instanceof Error &&
  (error.name === "DatabaseClosedError" || error.message.includes("Database has been closed"));

/** Whether a logout or a change of account has closed the database during the work. Such an error needs no report. */
export function isDatabaseClosedError(error: unknown): boolean {
  return isClosedError(error) || (error instanceof Error && isClosedError((error as { inner?: unknown }).inner));
}
