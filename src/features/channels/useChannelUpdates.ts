/** Loads the list of channels regularly, since it contains their newest posts. */
import { onScopeDispose } from "vue";
import { useDocumentVisibility, useIntervalFn } from "@vueuse/core";
import { useChannelStore } from "#entities/platform/channels/index";
import { onNetworkChange } from "#shared/lib/page/connectivity";
import { waitForRequiredTor } from "#shared/native/torChoice";

const REFRESH_INTERVAL_MS = 5 * 60_000;

export function useChannelUpdates(): void {
  const channels = useChannelStore();
  const visibility = useDocumentVisibility();

  async function load(): Promise<void> {
    await waitForRequiredTor();
    await channels.fetchChannels(true);
  }
  void load();
  useIntervalFn(() => visibility.value === "visible" && load(), REFRESH_INTERVAL_MS);
  onScopeDispose(onNetworkChange(({ connected }) => connected && load()));
}
