/** Posts of the social network: as a card in a channel or message, and opened. What they need comes with the first one. */
import { defineAsyncComponent } from "vue";
import { lazyComponent } from "#shared/lib/loading/lazyComponent";
import PostSkeleton from "./PostSkeleton.vue";

export { controlsChangedKey } from "./controlsChanged";
export { postLink } from "./postLink";
export const PostCard = defineAsyncComponent({
  loader: () => import("./PostCard.vue"),
  loadingComponent: PostSkeleton,
  delay: 0,
});
export const PostPlayerModal = lazyComponent(() => import("./PostPlayerModal.vue"));
