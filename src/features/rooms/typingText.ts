import { useAuthStore } from "#entities/auth/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { useTranslator } from "#shared/i18n/index";

/** Who is typing in a room, in words; empty when nobody is. Reactive. */
export function typingText(room: DisplayRoom): string {
  const chat = useChatStore();
  const own = useAuthStore().address;
  const { t } = useTranslator();
  const people = chat.getTypingUsers(room.id).filter((address) => address !== own);
  if (!people.length) return "";
  if (!room.isGroup) return t("contactList.typing");
  const [name, second] = people.map(chat.getDisplayName);
  if (people.length === 1) return t("contactList.typingNamed", { name });
  if (people.length === 2) return t("contactList.typingTwo", { name1: name, name2: second });
  return t("contactList.typingMany", { name, count: people.length - 1 });
}
