import { useEventListener } from "@vueuse/core";
import { onMounted } from "vue";
import { translate } from "#shared/i18n/index";
import { useToast } from "#shared/lib/toast";
import { setDeepLinkHandlers } from "./deepLinks";
import { storedRequests } from "./storedRequests";

/** Keeps what links and notifications from the shells ask for; it is opened once an account is there to do so. */
export function useLinks(): void {
  const { toast } = useToast();
  onMounted(() =>
    setDeepLinkHandlers({
      onInvite: ({ address }) => storedRequests.referral.set(address),
      onJoin: ({ roomId }) => storedRequests.joinRoom.set(roomId),
      onMalformed(url) {
        console.warn("[App] malformed kavro deep-link:", url);
        toast(translate("invite.malformed"), "error");
      },
    }),
  );
  useEventListener<CustomEvent<{ roomId?: string }>>(window, "push:openRoom", ({ detail: { roomId } }) => {
    if (roomId) storedRequests.noticeRoom.set(roomId);
  });
}
