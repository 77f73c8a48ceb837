import { asRecord, readNumber } from "#entities/platform/nodeFields";

export interface NodeInfo {
  /** Unix seconds, by the node's clock. 0 when it doesn't say. */
  time: number;
  /** Of the newest block that it has, or 0. */
  height: number;
}

/** Reads the answer to "getnodeinfo". */
export function readNodeInfo(answer: unknown): NodeInfo {
  const { time, height, lastblock } = asRecord(answer);
  return { time: readNumber(time), height: readNumber(asRecord(lastblock).height) || readNumber(height) };
}
