/** The chain has grown. */
import { rifticker } from "../../../lib/index";
import type { BlockSummary } from "../../sdk/social/newmaterials";
import type { Notice } from "../../sdk/social/notifications";
import { writeText } from "../../localStorage";
import { loading, type Kind, type KindHelp } from "./kind";

const KEY = "lastblock";

export function blockKinds({ platform }: KindHelp): Record<string, Kind> {
  /** False for one that is known. */
  async function grow(told: number, summary: BlockSummary): Promise<boolean> {
    const { app, matrixchat, sdk } = platform;
    const height = await sdk.node.get.checked(told);
    app.hsdk.forgetAnswers(); // the height may have been read before, but not what the block holds
    if (height <= platform.currentBlock) {
      sdk.notifications.wsBlock(height);
      return false;
    }
    platform.currentBlock = height;
    platform.lasttimecheck = platform.lastblocktime = new Date();
    writeText(KEY, String(height));
    sdk.newmaterials.update(summary);
    sdk.notifications.wsBlock(height);
    sdk.user.subscribeRef();
    const difference = height - (summary.block ?? height);
    app.Actions.ws.block(Object.assign(summary, { difference }));
    app.apps?.emit?.("block", { height: summary.block ?? height });
    matrixchat.init();
    return true;
  }

  const transactions = () => platform.sdk.node.transactions.tellBlock();

  return {
    /** Of one block, or of all that came while nobody listened. */
    newblocks: {
      loadMore: loading(async (notice: Notice) => void (await grow(notice.block ?? notice.height, notice))),
      clbks: { transactions },
    },
    "new block": {
      loadMore: loading(async (notice: Notice) => grow(notice.height, notice)),
      clbks: {
        transactions,
        /** What was marked as on its way. */
        interface: () =>
          rifticker.add(() => {
            for (const { classList } of document.querySelectorAll(".temptransaction"))
              classList.remove("temptransaction");
          }),
      },
    },
  };
}
