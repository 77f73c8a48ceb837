/** The selected rooms of the list, for actions on all of them. */
import { defineStore } from "pinia";
import { computed, ref, shallowRef } from "vue";

export const useSelectionStore = defineStore("selection", () => {
  const isSelectionMode = ref(false);
  const selected = shallowRef<ReadonlySet<string>>(new Set());

  const selectAll = (ids: Iterable<string>) => void (selected.value = new Set([...selected.value, ...ids]));

  function activate(id: string): void {
    isSelectionMode.value = true;
    selectAll([id]);
  }

  /** Deselecting the last room ends the selection. */
  function toggle(id: string): void {
    const ids = new Set(selected.value);
    if (!ids.delete(id)) ids.add(id);
    selected.value = ids;
    if (!ids.size) isSelectionMode.value = false;
  }

  function deactivate(): void {
    isSelectionMode.value = false;
    selected.value = new Set();
  }

  return {
    isSelectionMode,
    selectedIds: computed(() => [...selected.value]),
    count: computed(() => selected.value.size),
    isSelected: (id: string) => selected.value.has(id),
    activate,
    toggle,
    deactivate,
    selectAll,
  };
});
