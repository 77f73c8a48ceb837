/**
 * Loads older posts ahead while the user scrolls: the faster, the earlier. Restores the scroll position of the last
 * channel.
 */
import { useEventListener, useResizeObserver } from "@vueuse/core";
import { onBeforeUnmount, ref, watch, type Ref } from "vue";
import { onAccountChange } from "#entities/platform/accountChange";
import { useChannelStore } from "#entities/platform/channels/index";

/** Speed in pixels per second, and the distance from the end in pixels at which the next page is requested. */
const LOAD_DISTANCES = [
  { speed: 3000, distance: 3000 },
  { speed: 1500, distance: 2000 },
  { speed: 0, distance: 1200 },
];
/** At this distance from the newest post, a button leads back to it. */
const FAR_PX = 300;

/** The last channel's scroll position. It is restored unless the channel has a new post or another channel was opened. */
let lastPosition: { address: string; newest?: string; top: number } | undefined;
onAccountChange(() => (lastPosition = undefined));

/** The scroller is reversed: `scrollTop` is 0 at the newest post and negative elsewhere. */
export function useOlderPosts(address: string, scroller: Ref<HTMLElement | null>) {
  const channels = useChannelStore();
  const isFar = ref(false);
  let lastScroll = { top: 0, at: 0 };
  let speed = 0;

  function loadAhead(): void {
    if (!scroller.value || channels.isLoadingPosts || channels.postsError || !channels.activeHasMorePosts) return;
    const { scrollHeight, scrollTop, clientHeight } = scroller.value;
    const distance = LOAD_DISTANCES.find((step) => speed >= step.speed)!.distance;
    if (scrollHeight + scrollTop - clientHeight < distance) void channels.fetchPosts(address);
  }

  const newest = () => channels.channels.find((channel) => channel.address === address)?.lastContent?.txid;
  watch(scroller, (feed) => {
    if (lastPosition?.address === address && lastPosition.newest === newest())
      feed?.scrollTo({ top: lastPosition.top, behavior: "instant" });
  });
  onBeforeUnmount(() => (lastPosition = { address, newest: newest(), top: scroller.value?.scrollTop ?? 0 }));

  useEventListener(
    scroller,
    "scroll",
    ({ timeStamp: at }) => {
      const top = scroller.value!.scrollTop;
      isFar.value = -top > FAR_PX;
      if (at > lastScroll.at) speed = (Math.abs(top - lastScroll.top) / (at - lastScroll.at)) * 1000;
      lastScroll = { top, at };
      loadAhead();
    },
    { passive: true },
  );
  // the loaded posts may not fill the screen
  watch(() => channels.isLoadingPosts, loadAhead, { flush: "post" });
  useResizeObserver(scroller, loadAhead);
  useEventListener(window, "online", () => {
    if (channels.postsError) void channels.fetchPosts(address, channels.lacksNewestPosts);
  });
  return { isFar };
}
