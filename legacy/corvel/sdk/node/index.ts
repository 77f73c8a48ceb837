import type { Platform } from "../../platform";
import { Posts } from "./posts";
import { NodeTime } from "./time";
import { Transactions } from "./transactions";
import { UserNodes } from "./userNodes";

/** Requests to the platform's nodes. */
export class Node {
  readonly get: NodeTime;
  readonly shares: Posts;
  readonly sys: UserNodes;
  readonly transactions: Transactions;

  constructor(platform: Platform) {
    this.get = new NodeTime(platform);
    this.shares = new Posts(platform);
    this.sys = new UserNodes(platform);
    this.transactions = new Transactions(platform);
  }

  forget = (): void => {
    this.shares.forget();
    this.transactions.forget();
  };
}
