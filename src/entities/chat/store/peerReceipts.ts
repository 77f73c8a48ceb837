/** What others, and the account's other devices, have read. */
import type { MatrixEvent, Room } from "matrix-js-sdk";
import type { ChatState } from "./state";

export function handleReceiptEvent(_state: ChatState, _event: MatrixEvent, _room: Pick<Room, "roomId">): void {}
