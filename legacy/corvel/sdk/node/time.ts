/** The chain's height and clock, as the platform object keeps them for everybody. */
import { asRecord } from "#entities/platform/nodeFields";
import { readNodeInfo } from "#entities/platform/node/nodeInfo";
import { BlockHeight } from "#entities/platform/node/blockHeight";
import { chainClockOffset } from "#entities/platform/node/chainTime";
import { pretry } from "#entities/platform/lib/waiting";
import { callBack, type Done } from "../../callbacks";
import type { Platform } from "../../platform";
import { writeText, readText } from "../../localStorage";

const FRESH_MS = 10_000;
const HEIGHT_PATIENCE_MS = 30_000;
const KEY = "lastblock";

export class NodeTime {
  readonly #platform: Platform;
  readonly #believed: BlockHeight;
  #reading?: Promise<void>;
  #waiting?: Promise<void>;

  constructor(platform: Platform) {
    this.#platform = platform;
    this.#believed = new BlockHeight({
      rpc: (...call) => platform.app.api.rpc(...call),
      get: { proxies: () => platform.app.api.get.proxies() },
    });
  }

  info = (done?: Done<object>): void => callBack(this.#platform.app.api.rpc("getnodeinfo").then(asRecord), done);

  time = (done?: Done): void => callBack(this.timepr(), done);

  timepr = async (): Promise<void> => {
    const last = this.#platform.lasttimecheck;
    if (last && Date.now() - last.getTime() < FRESH_MS) return;
    this.#reading ??= this.#read().finally(() => (this.#reading = undefined));
    await this.#reading;
  };

  /** The chain's height, once a node has told it. However many ask, one looks. */
  height = async (): Promise<number> => {
    this.#waiting ??= pretry(() => this.#platform.currentBlock, 20, HEIGHT_PATIENCE_MS).finally(
      () => (this.#waiting = undefined),
    );
    await this.#waiting;
    if (!this.#platform.currentBlock) throw "currentBlock is empty";
    return this.#platform.currentBlock;
  };

  /** The height to go by after one proxy has told this one. */
  checked = (height: number): Promise<number> => this.#believed.check(height);

  async #read(): Promise<void> {
    const platform = this.#platform;
    const asked = Date.now();
    const { time, height } = readNodeInfo(await platform.app.api.rpc("getnodeinfo"));
    platform.currentBlock = (await this.checked(height)) || Number(readText(KEY)) || 0;
    writeText(KEY, String(platform.currentBlock));
    if (!time) return void (platform.timeDifference = 0);
    const ahead = await chainClockOffset(platform.app.api, time, asked, platform.timeDifference);
    const now = new Date();
    platform.lasttimecheck = now;
    platform.timeDifference = ahead;
    platform.timeDifferenceTimeZone = ahead - now.getTimezoneOffset() * 60;
  }
}
