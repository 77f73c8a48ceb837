interface Proxy {
  fetchauth(path: string, data: object): Promise<unknown>;
}

/**
 * Management of a proxy by its owner. The older client's desktop shell had one beside the page; from here every proxy is
 * a remote one.
 */
export class System16 {
  constructor(
    readonly app: unknown,
    private readonly proxy: Proxy,
  ) {}

  request(action: string, data: object = {}): Promise<unknown> {
    return this.proxy.fetchauth("manage", { action, data });
  }
}
