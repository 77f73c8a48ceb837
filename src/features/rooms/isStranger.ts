import { useChatStore } from "#entities/chat/store/index";
import { hexEncodeName } from "#entities/platform/hexName";

/** Whether a person is in none of the user's chats and groups. `Avatar` loads a stranger's picture only from allowed hosts. */
export function isStranger(address: string): boolean {
  const chat = useChatStore();
  const member = hexEncodeName(address);
  const isKnown = chat.sortedRooms.some(
    ({ membership, members, invitedMembers }) =>
      membership === "join" && (members.includes(member) || invitedMembers?.includes(member)),
  );
  return !isKnown && address !== chat.accountAddress;
}
