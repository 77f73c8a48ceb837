/** Loads the list of channels, and again from time to time: it tells who has written something new. */
import { onScopeDispose } from "vue";
import { useDocumentVisibility, useIntervalFn } from "@vueuse/core";
import { useChannelStore } from "#entities/platform/channels/index";
import { onNetworkChange } from "#shared/lib/connectivity";

const EVERY_MS = 5 * 60_000;

export function useChannelNews(): void {
  const channels = useChannelStore();
  const visibility = useDocumentVisibility();

  /** Begins the list anew, so not while somebody has gone further down. */
  function load(): void {
    if (channels.channelsPage <= 1) void channels.fetchChannels(true);
  }
  load();
  useIntervalFn(() => visibility.value === "visible" && load(), EVERY_MS);
  onScopeDispose(onNetworkChange(({ connected }) => connected && load()));
}
