import { computed, type ComputedRef } from "vue";
import { useAuthStore } from "#entities/auth/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { loadMissingProfiles } from "#entities/platform/profiles/index";
import { useTranslator } from "#shared/i18n/index";

/** Text about the people who are typing in a room, or an empty string. */
export function useTypingText(room: () => DisplayRoom): ComputedRef<string> {
  const chat = useChatStore();
  const auth = useAuthStore();
  const { t } = useTranslator();
  const people = computed(() => chat.getTypingUsers(room().id).filter((address) => address !== auth.address));
  const namedPeople = () => people.value.slice(0, 2);
  loadMissingProfiles(namedPeople);
  return computed(() => {
    const count = people.value.length;
    if (!count) return "";
    if (!room().isGroup) return t("contactList.typing");
    const [name, second] = namedPeople().map(chat.getDisplayName);
    if (count === 1) return t("contactList.typingNamed", { name });
    if (count === 2) return t("contactList.typingTwo", { name1: name, name2: second });
    return t("contactList.typingMany", { name, count: count - 1 });
  });
}
