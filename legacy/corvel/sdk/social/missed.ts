/** Loads the blocks and notifications that the account has missed. */
import type { Platform } from "../../platform";
import type { BlockSummary } from "./newmaterials";
import type { AppNotification } from "./notifications";

const MAX_NOTIFICATIONS = 30;

export class MissedInformation {
  readonly #platform: Platform;

  constructor(platform: Platform) {
    this.#platform = platform;
  }

  /** Notifications are sorted by block, newest first. */
  get = async (since: number): Promise<{ block: BlockSummary; notifications?: AppNotification[] }> => {
    const { app, currentBlock, sdk } = this.#platform;
    const address = sdk.address.hvra()?.address;
    if (!address) throw "address";
    if (!currentBlock) throw "currentblock";
    if (!since) throw "block";
    const nothing = { block: { block: currentBlock, contentsLang: {}, contentsSubscribes: {}, msg: "newblocks" } };
    if (since === currentBlock) return nothing;
    const answer: unknown = await app.api.rpc("getmissedinfo", [address, since, MAX_NOTIFICATIONS]);
    if (!Array.isArray(answer) || !answer.length) return nothing;
    const [block, ...notifications] = answer as [BlockSummary, ...AppNotification[]];
    notifications.sort((a, b) => (b.nblock ?? 0) - (a.nblock ?? 0));
    return { block: { ...block, msg: "newblocks" }, notifications };
  };
}
