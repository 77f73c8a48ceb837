import { computed, ref, watch, type Ref } from "vue";
import { useUserStore } from "#entities/platform/profiles/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { fold } from "#shared/lib/text/format";
import { hexEncodeName } from "#entities/platform/hexName";
import { moveMarks, readMentions, safeName, withMentions, type Mark } from "./marks";

const LIST_LENGTH = 50;
/** One or two letters are in nearly every address: Enter after "see you @7" would choose somebody, and send nothing. */
const ADDRESS_PART = 3;

/** In a group, "@" before the caret offers its members; the one that is chosen is mentioned. */
export function useMentions(
  text: Ref<string>,
  field: Readonly<Ref<HTMLTextAreaElement | null>>,
  room: () => DisplayRoom | undefined,
) {
  const chat = useChatStore();
  const users = useUserStore();

  /** What stands behind the "@" before the caret, and where that is. */
  const trigger = ref<{ start: number; query: string } | null>(null);
  const selectedIndex = ref(0);
  let marks: Mark[] = [];
  let markedText = "";

  const others = computed(() => {
    const own = hexEncodeName(chat.chatDbKitRef?.address ?? "").toLowerCase();
    const { isGroup, members = [] } = room() ?? {};
    return isGroup ? members.filter((hexId) => hexId.toLowerCase() !== own) : [];
  });
  const members = computed(() => {
    if (!trigger.value) return [];
    const query = fold(trigger.value.query);
    /** Names that begin so, names that contain it, addresses. */
    const groups: [string[], string[], string[]] = [[], [], []];
    for (const hexId of others.value) {
      const address = addressFromMatrixId(hexId);
      const names = [chat.getDisplayName(hexId), users.getUser(address)?.name ?? ""].map(fold);
      if (names.some((name) => name.startsWith(query))) groups[0].push(hexId);
      else if (names.some((name) => name.includes(query))) groups[1].push(hexId);
      else if (query.length >= ADDRESS_PART && address.toLowerCase().includes(query)) groups[2].push(hexId);
    }
    return groups.flat().slice(0, LIST_LENGTH);
  });
  watch(members, ({ length }) => (selectedIndex.value = Math.max(0, Math.min(selectedIndex.value, length - 1))));
  watch([() => trigger.value !== null, () => room()?.id], ([isWanted]) => {
    if (isWanted)
      users.enqueueProfiles(others.value.map(addressFromMatrixId).filter((address) => !users.getUser(address)));
  });

  function findTrigger(): typeof trigger.value {
    const caret = field.value?.selectionStart ?? 0;
    const [, query] = /(?:^|\s)@([^\s@]*)$/.exec(text.value.slice(0, caret)) ?? [];
    return query === undefined ? null : { start: caret - query.length - 1, query };
  }

  /** To be called when the text or the caret has changed. */
  function onCursorChange(): void {
    marks = moveMarks(marks, markedText, text.value);
    markedText = text.value;
    const found = findTrigger();
    if (found?.query !== trigger.value?.query) selectedIndex.value = 0;
    trigger.value = found;
  }

  const close = () => (trigger.value = null);

  function insertMention(hexId: string): void {
    if (!field.value || !trigger.value) return;
    const { start } = trigger.value;
    const shown = `@${safeName(chat.getDisplayName(hexId), hexId)}`;
    field.value.focus();
    field.value.setSelectionRange(start, field.value.selectionStart);
    document.execCommand("insertText", false, `${shown} `); // unlike a new value, this can be undone
    marks.push({ start, shown, sent: `@${hexId}:${safeName(chat.getCanonicalDisplayName(hexId), hexId)}` });
    close();
  }

  /** True when the key was meant for the list. */
  function handleKeydown(event: KeyboardEvent): boolean {
    const { length } = members.value;
    if (!length) return false;
    if (event.key === "ArrowDown") selectedIndex.value = (selectedIndex.value + 1) % length;
    else if (event.key === "ArrowUp") selectedIndex.value = (selectedIndex.value + length - 1) % length;
    else if (event.key === "Enter" || event.key === "Tab") insertMention(members.value[selectedIndex.value]);
    else if (event.key === "Escape") close();
    else return false;
    event.preventDefault();
    return true;
  }

  return {
    members,
    selectedIndex,
    close,
    insertMention,
    handleKeydown,
    onCursorChange,
    /** The text as it is sent. */
    resolveText: () => withMentions(text.value, marks),
    clearMentions(): void {
      marks = [];
      markedText = text.value;
      close();
    },
    /** Shows a text that was sent before. */
    readText(sent: string): string {
      const read = readMentions(sent, chat.getDisplayName);
      marks = read.marks;
      markedText = read.text;
      close();
      return read.text;
    },
  };
}
