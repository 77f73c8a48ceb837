/** Whether a host is one of the domains or lies in one of them. */
export const isInDomains = (host: string, domains: readonly string[]): boolean =>
  domains.some((domain) => `.${host}`.endsWith(`.${domain}`));
