import { expect } from "vitest";
import { messagesOf, nameOf, waitFor, whenConnected, type Person } from "./person";

/** Sorted, since each user's own name comes first. */
const namesOf = (addresses: string[] = []) => addresses.map(nameOf).sort();

/** Describes each message of a conversation in one line, oldest first. */
async function describeMessages(person: Person, roomId: string) {
  return (await messagesOf(person, roomId)).map((message) => {
    if (message.systemMeta) return `${nameOf(message.senderId)}: ${message.systemMeta.template}`;
    const { senderId, content, deleted, edited, replyTo, reactions = {}, pollInfo, status, decryptionStatus } = message;
    const marks = [
      message.forwardedFrom && `from ${nameOf(message.forwardedFrom.senderId)}`,
      edited && "edited",
      replyTo && `to ${nameOf(replyTo.senderId)}: ${replyTo.content}`,
      ...Object.entries(reactions).map(([emoji, { users }]) => `${emoji} ${namesOf(users)}`),
      ...(pollInfo?.options.map(({ id, text }) => `${text} ${namesOf(pollInfo.votes[id])}`) ?? []),
      pollInfo?.ended && "ended",
      status !== "sent" && status,
      decryptionStatus,
    ];
    return `${nameOf(senderId)}: ${deleted ? "-" : content} [${marks.filter(Boolean).join(", ")}]`;
  });
}

/** Expects the same messages at all users: now, and after a reload both before and after the sync. */
export async function expectConversation(people: Person[], roomId: string, expected: string[]) {
  for (const person of people)
    await waitFor(async () => expect(await describeMessages(person, roomId)).toEqual(expected));
  for (const person of people) {
    await person.page.reload();
    await person.page.waitForFunction(() => globalThis.engine?.chat.chatDbKitRef);
    expect(await describeMessages(person, roomId)).toEqual(expected);
    await whenConnected(person.page);
    expect(await describeMessages(person, roomId)).toEqual(expected);
  }
}
