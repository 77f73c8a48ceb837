/** Notifications about new blocks. */
import { rifticker } from "../../../lib/index";
import type { BlockSummary } from "../../sdk/social/newmaterials";
import type { AppNotification } from "../../sdk/social/notifications";
import { writeText } from "../../localStorage";
import { loadWith, type Kind, type KindContext } from "./kindContext";

const KEY = "lastblock";

export function createBlockKinds({ platform }: KindContext): Record<string, Kind> {
  /** Returns false if the block is known already. */
  async function updateHeight(reported: number, summary: BlockSummary): Promise<boolean> {
    const { app, matrixchat, sdk } = platform;
    const height = await sdk.node.get.verifyHeight(reported);
    app.hsdk.forgetAnswers(); // even if the height was known: cached answers may lack the block's content
    if (height <= platform.currentBlock) {
      sdk.notifications.wsBlock(height);
      return false;
    }
    platform.currentBlock = height;
    platform.lastblocktime = new Date();
    platform.lasttimecheck = platform.lastblocktime;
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

  const transactions = () => platform.sdk.node.transactions.onNewBlock();

  return {
    /** Summarizes one block, or all blocks that were missed. */
    newblocks: {
      loadMore: loadWith(async (notification: AppNotification) => {
        // never dropped, not even if the height is known: the missed notifications are processed after this one
        await updateHeight(notification.block ?? notification.height, notification);
      }),
      clbks: { transactions },
    },
    "new block": {
      loadMore: loadWith(async (notification: AppNotification) => updateHeight(notification.height, notification)),
      clbks: {
        transactions,
        /** Unmarks transactions that were shown as pending. */
        interface: () =>
          rifticker.add(() => {
            for (const { classList } of document.querySelectorAll(".temptransaction"))
              classList.remove("temptransaction");
          }),
      },
    },
  };
}
