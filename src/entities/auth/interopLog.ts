/** Notes what passed between this application and the social network's own: accounts and pushes that both know. */
export function logInterop(tag: string, message: string, ...details: unknown[]): void {
  console.info(`[interop:${tag}] ${message}`, ...details);
}
