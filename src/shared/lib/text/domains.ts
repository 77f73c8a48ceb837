/** Whether a host is one of the domains or a subdomain of one. */
export const isInDomains = (host: string, domains: readonly string[]): boolean =>
  domains.some((domain) => `.${host}`.endsWith(`.${domain}`));
