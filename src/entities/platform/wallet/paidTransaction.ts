import { loadPlatform } from "../appInitializer";
import { extractErrorCode } from "../errorCode";
import type { Api } from "../legacy";
import { toUnits } from "./amounts";

interface NodeTransaction {
  txid: string;
  confirmations?: number;
  vin: { address?: string }[];
  vout: { value: number; scriptPubKey: { addresses?: string[] } }[];
}

/** What a transaction on the chain, or on its way there, pays. */
export interface PaidTransaction {
  isMined: boolean;
  /** None where the node doesn't tell. */
  payers: string[];
  /** Units. */
  paidTo(address: string): number;
}

const isUnknown = (failure: unknown) => [-5, -8].includes(extractErrorCode(failure) ?? 0);

function read({ confirmations = 0, vin, vout }: NodeTransaction): PaidTransaction {
  return {
    isMined: confirmations > 0,
    payers: vin.flatMap(({ address }) => address || []),
    paidTo: (address) =>
      vout
        .filter(({ scriptPubKey }) => scriptPubKey.addresses?.includes(address))
        .reduce((sum, { value }) => sum + toUnits(value), 0),
  };
}

const readyApi = async () => (await loadPlatform()).readyApi();

/** Null when no node knows it. Throws when they can't tell. */
export async function findTransaction(
  txId: string,
  asked: Pick<Api, "rpc" | "rpcwide"> | Promise<Api> = readyApi(),
): Promise<PaidTransaction | null> {
  const api = await asked;
  const parameters = [txId, 1];
  try {
    const found: NodeTransaction = await api.rpc("getrawtransaction", parameters);
    if (found.txid === txId) return read(found);
  } catch (failure) {
    if (!isUnknown(failure)) throw failure;
  }
  const answers = Object.values(await api.rpcwide("getrawtransaction", parameters));
  const known = answers.find(({ data }) => data?.txid === txId);
  if (known) return read(known.data);
  if (answers.some(({ error }) => isUnknown(error))) return null;
  throw new Error("no node has answered");
}
