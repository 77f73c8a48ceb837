import { onMounted } from "vue";
import { useEventListener } from "#shared/lib/page/eventListener";
import { isNative } from "#shared/native/platform";
import { setDeepLinkHandlers } from "#app/deepLinks";
import { storedRequests } from "#app/storedRequests";
import { reportWrongLink } from "#app/wrongLink";

/** Stores links, clicked notifications and shared content from the shells until an account is signed in. */
export function useLinks(): void {
  onMounted(() => {
    setDeepLinkHandlers({
      onInvite: ({ address }) => storedRequests.referral.set(address),
      onJoin: ({ roomId }) => storedRequests.joinRoom.set(roomId),
      onMalformed(url) {
        console.warn("[App] malformed kavro deep-link:", url);
        void reportWrongLink();
      },
    });
    if (isNative)
      import("#app/sharedContent")
        .then(({ followShares }) => followShares())
        .catch((error) => console.warn("[share-target] The phone shell shares nothing:", error));
  });
  useEventListener<CustomEvent<{ roomId?: string }>>(window, "push:openRoom", ({ detail: { roomId } }) => {
    if (roomId) storedRequests.notifiedRoom.set(roomId);
  });
}
