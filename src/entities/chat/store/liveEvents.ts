/** Live events of the rooms: from the Matrix client into the database. */
import type { MatrixEvent } from "matrix-js-sdk";
import type { ChatState } from "./state";

export async function handleTimelineEvent(_state: ChatState, _event: MatrixEvent, _roomId: string): Promise<void> {}
