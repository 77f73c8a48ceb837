/** Loads the list of channels, and again from time to time: it tells who has written something new. */
import { onScopeDispose } from "vue";
import { useDocumentVisibility, useIntervalFn } from "@vueuse/core";
import { useChannelStore } from "#entities/platform/channels/index";
import { onNetworkChange } from "#shared/lib/page/connectivity";
import { whenTorLetsThrough } from "#shared/native/torChoice";

const EVERY_MS = 5 * 60_000;

export function useChannelNews(): void {
  const channels = useChannelStore();
  const visibility = useDocumentVisibility();

  async function load(): Promise<void> {
    await whenTorLetsThrough();
    await channels.fetchChannels(true);
  }
  void load();
  useIntervalFn(() => visibility.value === "visible" && load(), EVERY_MS);
  onScopeDispose(onNetworkChange(({ connected }) => connected && load()));
}
