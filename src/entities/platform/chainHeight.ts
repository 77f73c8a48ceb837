import { BlockHeight } from "#entities/platform/node/blockHeight";
import { readNodeInfo } from "#entities/platform/node/nodeInfo";
import { callNodeWithFailover, unwrapRpcResult } from "./nodeFailover";

/** No further requests for that long after all have failed. */
const COOLDOWN_MS = 45_000;

/** Fetches the chain's height through the node client, or without it if that fails. Calls share a running request. */
export class ChainHeight extends BlockHeight {
  private inFlight: Promise<number> | null = null;
  private cooldownUntil = 0;
  private lastResult = 0;

  /** During the cooldown the last known height, or 0. */
  get(): Promise<number> {
    if (this.inFlight) return this.inFlight;
    if (Date.now() < this.cooldownUntil) return Promise.resolve(this.lastResult);
    this.inFlight = this.fetch().finally(() => (this.inFlight = null));
    return this.inFlight;
  }

  private async fetch(): Promise<number> {
    const reported = (await this.fromClient()) || (await this.fromNodes());
    const height = reported && (await this.verify(reported));
    if (height > 0) this.lastResult = height;
    this.cooldownUntil = height > 0 ? 0 : Date.now() + COOLDOWN_MS;
    return height;
  }

  private async fromClient(): Promise<number> {
    try {
      const { height } = readNodeInfo(await this.api.rpc("getnodeinfo"));
      if (!height) console.warn("[appInit] getBlockHeight via SDK returned 0 — falling back to direct node failover");
      return height;
    } catch (error) {
      console.warn("[appInit] getBlockHeight via SDK failed — falling back to direct node failover:", error);
      return 0;
    }
  }

  private async fromNodes(): Promise<number> {
    try {
      return readNodeInfo(unwrapRpcResult(await callNodeWithFailover({ method: "getnodeinfo" }))).height;
    } catch (error) {
      console.warn("[appInit] getBlockHeight error (all nodes failed):", error);
      return 0;
    }
  }
}
