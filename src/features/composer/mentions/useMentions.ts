import { computed, ref, watch, type Ref } from "vue";
import { useUserStore } from "#entities/platform/profiles/index";
import { addressFromMatrixId } from "#entities/chat/messages/index";
import { useChatStore } from "#entities/chat/store/index";
import type { DisplayRoom } from "#entities/chat/types";
import { fold } from "#shared/lib/text/format";
import { hexEncodeName } from "#entities/platform/hexName";
import { moveMarks, readMentions, mentionName, withMentions, type Mark } from "./marks";

const MAX_MEMBERS = 50;
/** Shorter queries would match nearly every address, and Enter after "see you @7" would insert a mention. */
const MIN_ADDRESS_QUERY = 3;

/** In a group, typing "@" offers its members for a mention. */
export function useMentions(
  text: Ref<string>,
  field: Readonly<Ref<HTMLTextAreaElement | null>>,
  room: () => DisplayRoom | undefined,
) {
  const chat = useChatStore();
  const users = useUserStore();

  /** Position of the "@" before the caret, and the letters after it. */
  const trigger = ref<{ start: number; query: string } | null>(null);
  const selectedIndex = ref(0);
  let marks: Mark[] = [];
  let markedText = "";

  const otherMembers = computed(() => {
    const own = hexEncodeName(chat.chatDbKitRef?.address ?? "").toLowerCase();
    const { isGroup, members = [] } = room() ?? {};
    return isGroup ? members.filter((hexId) => hexId.toLowerCase() !== own) : [];
  });
  const members = computed(() => {
    if (!trigger.value) return [];
    const query = fold(trigger.value.query);
    /** Members whose name begins with the query, whose name contains it, and whose address contains it. */
    const groups: [string[], string[], string[]] = [[], [], []];
    for (const hexId of otherMembers.value) {
      const address = addressFromMatrixId(hexId);
      const names = [chat.getDisplayName(hexId), users.getUser(address)?.name ?? ""].map(fold);
      if (names.some((name) => name.startsWith(query))) groups[0].push(hexId);
      else if (names.some((name) => name.includes(query))) groups[1].push(hexId);
      else if (query.length >= MIN_ADDRESS_QUERY && address.toLowerCase().includes(query)) groups[2].push(hexId);
    }
    return groups.flat().slice(0, MAX_MEMBERS);
  });
  watch(members, ({ length }) => (selectedIndex.value = Math.max(0, Math.min(selectedIndex.value, length - 1))));
  watch([() => trigger.value !== null, () => room()?.id], ([isWanted]) => {
    if (isWanted)
      users.enqueueProfiles(otherMembers.value.map(addressFromMatrixId).filter((address) => !users.getUser(address)));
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
    const shown = `@${mentionName(chat.getDisplayName(hexId), hexId)}`;
    field.value.focus();
    field.value.setSelectionRange(start, field.value.selectionStart);
    document.execCommand("insertText", false, `${shown} `); // unlike a new value, this can be undone
    marks.push({ start, shown, sent: `@${hexId}:${mentionName(chat.getCanonicalDisplayName(hexId), hexId)}` });
    close();
  }

  /** Returns whether the list has handled the key. */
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
    /** Restores the mentions of a sent text, and returns the text for the field. */
    readText(sent: string): string {
      const read = readMentions(sent, chat.getDisplayName);
      marks = read.marks;
      markedText = read.text;
      close();
      return read.text;
    },
  };
}
