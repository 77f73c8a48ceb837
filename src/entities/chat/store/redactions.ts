/** Messages and reactions that were taken back. */
import type { MatrixEvent, Room } from "matrix-js-sdk";
import type { ChatState } from "./state";

export function handleRedactionEvent(_state: ChatState, _event: MatrixEvent, _room: Pick<Room, "roomId">): void {}
