import { useEventListener } from "@vueuse/core";
import { ref } from "vue";
import { useRouter } from "vue-router";
import { AppPages } from "#shared/config/pages";
import { isShortcut } from "#shared/lib/shortcut";
import { useSidebarTabs } from "#shared/lib/sidebarTabs";

/** Ctrl+K asks where to go, from everywhere but an open dialog. */
export function useQuickSearch() {
  const isSearching = ref(false);
  const router = useRouter();
  const { setTab } = useSidebarTabs();

  useEventListener(document, "keydown", (event) => {
    if (!isShortcut(event, "k")) return;
    event.preventDefault();
    if (!(event.target as Element).closest("[aria-modal]")) isSearching.value = true;
  });

  function showChat(): void {
    setTab("chats");
    void router.push({ name: AppPages.chat });
  }
  return { isSearching, showChat };
}
