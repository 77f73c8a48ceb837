/** The proxy and the node that the desktop shell runs on the user's computer: when to use them, and their updates. */
import type { Api } from "#entities/platform/node/index";
import { dialog, sitemessage } from "../../toolkit/index";
import type { Host } from "../host";

type Proxy = NonNullable<ReturnType<Api["get"]["direct"]>>;
interface State {
  nodeControl?: { state?: { hasUpdate?: boolean } };
}

const CHECK_INTERVAL_MS = 500;
const ASK_INTERVAL_MS = 3_600_000;
const MESSAGE_MS = 5000;

/** Asks whether to use the local proxy, as no other one can be reached. Closes the question when another one answers. */
export function directdialog({ api, localization: { e } }: Host, proxy: Proxy): Promise<void> {
  return new Promise((done) => {
    const question = dialog({
      html: e("pdirectdialog"),
      btn1text: e("dyes"),
      btn2text: e("dno"),
      success: () => void api.set.current(proxy.id).then(end, end),
      fail: end,
      destroy: end,
    });
    const checking = setInterval(() => {
      if (!api.ready.useexternal()) return;
      end();
      question.destroy?.();
    }, CHECK_INTERVAL_MS);
    function end(): void {
      clearInterval(checking);
      done();
    }
    if (!question.destroy) end(); // no dialog can be shown
  });
}

/** Asks an hour after the start at the earliest, and then once an hour. */
export function offerNodeUpdates({ localization: { e } }: Host, proxy: Proxy): void {
  let askedAt = Date.now();
  let isAsking = false;
  const update = () =>
    void proxy.fetchauth("manage", { action: "node.update", data: { all: "all" } }).then(
      () => sitemessage(e("easyNode_e10063"), undefined, MESSAGE_MS),
      (error: unknown) => sitemessage(JSON.stringify(error), undefined, MESSAGE_MS),
    );
  proxy.clbks.tick.update = (state: State) => {
    if (!state.nodeControl?.state?.hasUpdate || isAsking || Date.now() - askedAt <= ASK_INTERVAL_MS) return;
    isAsking = true;
    dialog({
      html: e("easyNode_e10062"),
      btn1text: e("easyNode_e10015"),
      btn2text: e("skip"),
      success: update,
      destroy: () => {
        askedAt = Date.now();
        isAsking = false;
      },
    });
  };
}
