/** Loads older posts before the reader gets to the end of those that are there: the earlier the faster it goes. */
import { useEventListener, useResizeObserver } from "@vueuse/core";
import { onBeforeUnmount, ref, watch, type Ref } from "vue";
import { onAccountChange } from "#entities/platform/accountChange";
import { useChannelStore } from "#entities/platform/channels/index";

/** Pixels per second, and how many pixels before the end the next page is asked for. */
const DISTANCES = [
  { speed: 3000, distance: 3000 },
  { speed: 1500, distance: 2000 },
  { speed: 0, distance: 1200 },
];
/** So far from the newest post that a way back is wanted. */
const FAR = 300;

/** Whoever comes back from a chat goes on reading there, unless there is news, or they have been in another channel since. */
let left: { address: string; newest?: string; top: number } | undefined;
onAccountChange(() => (left = undefined));

/** The scroller's newest end is its start: `scrollTop` is 0 there and negative elsewhere. */
export function useOlderPosts(address: string, scroller: Ref<HTMLElement | null>) {
  const channels = useChannelStore();
  const isFar = ref(false);
  let last = { top: 0, at: 0 };
  let speed = 0;

  function loadAhead(): void {
    if (!scroller.value || channels.isLoadingPosts || channels.postsError || !channels.activeHasMorePosts) return;
    const { scrollHeight, scrollTop, clientHeight } = scroller.value;
    const distance = DISTANCES.find((step) => speed >= step.speed)!.distance;
    if (scrollHeight + scrollTop - clientHeight < distance) void channels.fetchPosts(address);
  }

  const newest = () => channels.channels.find((channel) => channel.address === address)?.lastContent?.txid;
  watch(scroller, (feed) => {
    if (left?.address === address && left.newest === newest()) feed?.scrollTo({ top: left.top, behavior: "instant" });
  });
  onBeforeUnmount(() => (left = { address, newest: newest(), top: scroller.value?.scrollTop ?? 0 }));

  useEventListener(
    scroller,
    "scroll",
    ({ timeStamp: at }) => {
      const top = scroller.value!.scrollTop;
      isFar.value = -top > FAR;
      if (at > last.at) speed = (Math.abs(top - last.top) / (at - last.at)) * 1000;
      last = { top, at };
      loadAhead();
    },
    { passive: true },
  );
  // a page may not fill the screen, or the screen grows
  watch(() => channels.isLoadingPosts, loadAhead, { flush: "post" });
  useResizeObserver(scroller, loadAhead);
  useEventListener(window, "online", () => {
    if (channels.postsError) void channels.fetchPosts(address, channels.lacksNewestPosts);
  });
  return { isFar };
}
