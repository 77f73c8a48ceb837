/** Logs events that concern both this application and the social network's own one, such as call pushes that reach both. */
export function logInterop(tag: string, message: string, ...details: unknown[]): void {
  console.info(`[interop:${tag}] ${message}`, ...details);
}
