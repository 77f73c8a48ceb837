const empty = () => ({ addresses: [] as string[] });

/** The further addresses of the account's wallet. */
export class Addresses {
  storage = empty();

  forget = (): void => void (this.storage = empty());
}
