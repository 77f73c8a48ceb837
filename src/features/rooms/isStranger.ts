import { useChatStore } from "#entities/chat/store/index";
import { hexEncodeName } from "#entities/platform/hexName";

/** Whether somebody is in none of the user's chats: where they come by themselves, their pictures are `isUnsolicited`. See Avatar. */
export function isStranger(address: string): boolean {
  const chat = useChatStore();
  const member = hexEncodeName(address);
  const knows = chat.sortedRooms.some(
    ({ membership, members, invitedMembers }) =>
      membership === "join" && (members.includes(member) || invitedMembers?.includes(member)),
  );
  return !knows && address !== chat.accountAddress;
}
