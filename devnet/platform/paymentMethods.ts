/** Node methods for payments between two addresses, and for registration dates. */
import { Transaction } from "#entities/platform/chain/index";
import type { Chain } from "./chain.ts";
import { listOf, textOf } from "./parameters.ts";
import { outputsOf, payloadOf } from "./transactions.ts";

export const paymentMethods = {
  /** Mined payments from a height on. With a note, only those whose payload has it. Times are in seconds, amounts in units. */
  getfromtotransactions(chain: Chain, [from, to, height = 0, note]: any[]) {
    const [payer, receiver] = [textOf(from, "from"), textOf(to, "to")];
    return [...chain.transactions.values()].flatMap((known) => {
      if (known.author !== payer || known.height === null || known.height < Number(height)) return [];
      const parsed = Transaction.fromHex(known.hex);
      if (note && Buffer.from(payloadOf(parsed)?.[0] ?? []).toString() !== note) return [];
      const paid = outputsOf(parsed).filter(({ address }) => address === receiver);
      return paid.length ? { time: known.time, amount: paid.reduce((sum, { value }) => sum + value, 0) } : [];
    });
  },
  getaddressregistration: (chain: Chain, [addresses]: any[]) =>
    listOf(addresses, "addresses").flatMap((address) => {
      const profile = chain.social.profiles.get(address);
      return profile ? { address, date: profile.regdate } : [];
    }),
};
