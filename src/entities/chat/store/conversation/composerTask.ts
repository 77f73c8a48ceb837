/**
 * The task of the composer in the open room: to edit a message, reply to one, or forward some. An edit interrupts a reply, and both
 * interrupt forwarding. The interrupted task goes on afterwards.
 */
import type { DisplayMessage } from "#entities/chat/types";
import type { ChatState } from "../state";
import type { Forwarding } from "./forwarding";

export type MessageTask = { kind: "edit"; message: DisplayMessage } | { kind: "reply"; message: DisplayMessage };
export type ComposerTask = MessageTask | { kind: "forward"; forwarding: Forwarding };

export function currentTask({ conversation, activeRoomId }: ChatState): ComposerTask | undefined {
  const forwarding = conversation.forwardingByRoom.value.get(activeRoomId.value ?? "");
  return conversation.messageTasks.value.at(-1) ?? (forwarding && { kind: "forward", forwarding });
}

/** The message that is being edited or replied to, also while the reply is interrupted. */
export function taskMessage({ conversation }: ChatState, kind: MessageTask["kind"]): DisplayMessage | null {
  return conversation.messageTasks.value.find((task) => task.kind === kind)?.message ?? null;
}

export function startEdit({ conversation }: ChatState, message: DisplayMessage): void {
  const reply = conversation.messageTasks.value.filter(({ kind }) => kind === "reply");
  conversation.messageTasks.value = [...reply, { kind: "edit", message }];
}

/** Ends an edit. */
export function startReply({ conversation }: ChatState, message: DisplayMessage): void {
  conversation.messageTasks.value = [{ kind: "reply", message }];
}

/** For a reply that could not be sent, unless the user has started another one since. */
export function restoreReply(state: ChatState, message: DisplayMessage): void {
  const { messageTasks } = state.conversation;
  if (!taskMessage(state, "reply")) messageTasks.value = [{ kind: "reply", message }, ...messageTasks.value];
}

export function endTask({ conversation }: ChatState, kind: MessageTask["kind"]): void {
  conversation.messageTasks.value = conversation.messageTasks.value.filter((task) => task.kind !== kind);
}
