import { asRecord, readNumber } from "#entities/platform/nodeFields";

export interface NodeInfo {
  /** Unix seconds by the node's clock, or 0 if the answer has none. */
  time: number;
  /** The height of the newest block that the node has, or 0. */
  height: number;
}

/** Reads the answer to "getnodeinfo". */
export function readNodeInfo(answer: unknown): NodeInfo {
  const { time, height, lastblock } = asRecord(answer);
  return { time: readNumber(time), height: readNumber(asRecord(lastblock).height) || readNumber(height) };
}
